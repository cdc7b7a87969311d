/*
 * Opens test pages in a real engine with the writing scripts in them and plays the host's side of
 * their channels, so that a test can act on a field and see what its page reported. For each call
 * a site, a shell, a window and a view are started. The handlers note what they hear in `heard`
 * and take their verdicts from `world`, which a test may change between two steps. `openEditor`
 * comes before the other editor calls, because it yields the editor that `rewrite`, the captures
 * and the dictation commands are addressed to.
 */
import { onTestFinished, vi } from 'vitest';
import type {
  EditorAnswers,
  EditorCommand,
  EditorRefusal,
  EditorReport,
  FieldCheckAnswer,
  FieldCheckRequest,
  OpenEditorRequest,
} from '#shared/writing/editor.ts';
import { insideOf } from '#shell/shell.ts';
import { type ShellForTest, shellsOnOneEngine } from '#shell/testing/shells-on-one-engine.ts';
import { startTestSite, type TestPage } from '#shell/testing/test-site.ts';
import type { Frame } from '#shell/types/index.ts';
import { createAuthorizedIpcRegistrar } from '../../bridge/authorized-ipc.ts';
import { createSurfaceIpc } from '../../bridge/surface-ipc.ts';
import { NOTE_LEFT_TEXT } from '../../tabs/session/page/page-program.ts';
import { WRITING_PAGE_CHANNELS } from '../contract.ts';
import { createPageAdapter, frameChannel } from '../editors/page-adapter.ts';
import { provideWritingProgram, writingPageScript } from '../page/page-program.ts';

type Answer<Type extends EditorCommand['type']> = EditorAnswers[Type] | EditorRefusal;

/**
 * Opens websites with the writing assistant's scripts, and a host that allows every field, for the tests of one file. They
 * share a real engine.
 */
export function writingPagesOnOneEngine() {
  const startShell = shellsOnOneEngine({ oneWindow: true });
  return (pages: Record<string, TestPage>) => openWritingPage(pages, startShell);
}

async function openWritingPage(pages: Record<string, TestPage>, startShell: () => Promise<ShellForTest>) {
  // The stack is tied to the test before anything is started, so a failure halfway still releases
  // what was there by then. It disposes in reverse order: the shell goes first, then the site that
  // its pages came from.
  const stack = new AsyncDisposableStack();
  onTestFinished(() => stack.disposeAsync());
  const site = stack.use(await startTestSite(pages));
  const { shell, messages, openWindow, partition } = stack.use(await startShell());
  const window = await openWindow();
  const view = await shell.views.create({
    window,
    partition,
    bounds: { x: 0, y: 0, width: 900, height: 600 },
    visible: true,
    scripts: [NOTE_LEFT_TEXT, writingPageScript],
  });

  const heard = {
    checks: [] as (FieldCheckRequest & { readonly frame: Frame })[],
    opened: [] as (OpenEditorRequest & { readonly frame: Frame })[],
    reports: [] as EditorReport[],
    programs: 0,
  };
  // The handlers read this object at the time of a call. A test can therefore put another `answer`
  // here, or turn `isTab` off, while the page stays open.
  const world = {
    answer: { allowed: true, aiWrite: 'available', dictation: true } as FieldCheckAnswer,
    /** The host knows the page. */
    isTab: true,
  };
  const registrar = createAuthorizedIpcRegistrar(messages);
  // A function, not the value: passing `world.isTab` itself would fix it at true for the whole
  // test.
  const isTab = () => world.isTab;
  const ipc = createSurfaceIpc(registrar, isTab);
  provideWritingProgram(registrar, { isTab, mailOrigin: site.origin });
  const page = { kind: 'page', paragraph: true, limits: '', nextId: () => crypto.randomUUID() } as const;
  const adapter = createPageAdapter({ ...page, channel: frameChannel(WRITING_PAGE_CHANNELS) });
  const dictation = createPageAdapter<{ readonly type: 'prepare' | 'insert'; readonly text?: string }>({
    ...page,
    channel: frameChannel({ command: WRITING_PAGE_CHANNELS.dictationCommand }),
  });
  ipc.handle(WRITING_PAGE_CHANNELS.check, ({ frame }, request) => {
    heard.checks.push({ ...(request as FieldCheckRequest), frame });
    return world.answer;
  });
  ipc.handle(WRITING_PAGE_CHANNELS.open, ({ frame }, request) => {
    heard.opened.push({ ...(request as OpenEditorRequest), frame });
    return { ok: true, open: true };
  });
  ipc.handle(WRITING_PAGE_CHANNELS.report, (_, report) => {
    heard.reports.push(report as EditorReport);
    return { ok: true };
  });
  ipc.handle(WRITING_PAGE_CHANNELS.reply, (sender, reply) => adapter.reply(sender, reply));
  ipc.handle(WRITING_PAGE_CHANNELS.dictationReply, (sender, reply) => dictation.reply(sender, reply));

  /** Opens the panel for the field that has the keyboard, as the person does with the keys. */
  async function openEditor() {
    const before = heard.opened.length;
    // The page may not be ready to offer the field at the first press, so the keys are pressed
    // again until a request to open has come in.
    await vi.waitFor(async () => {
      await view.press({ key: 'A', alt: true, shift: true });
      if (heard.opened.length === before) throw new Error('The field is not offered yet.');
    });
    // A press too many can lead to a second request. With two requests heard earlier, `before` is
    // 2 and the first new one is at index 2, whatever has come after it.
    const { editorId, frame } = heard.opened[before] as (typeof heard.opened)[number];
    const target = { view, frame, editorId };
    return {
      editorId,
      announce: (open: boolean) => adapter.announce(target, open),
      beginDictation: () => dictation.command(target, { type: 'prepare' }),
      insertSpoken: (text: string) => dictation.command(target, { type: 'insert', text }),
      // The type parameter ties the answer to the command that was sent. The cast serves the
      // compiler alone; the answer's shape is not checked when the test runs.
      ask: <Type extends EditorCommand['type']>(command: Extract<EditorCommand, { type: Type }>) =>
        adapter.command(target, command) as unknown as Promise<Answer<Type>>,
    };
  }

  /** Captures a text and has it replaced, as the panel does. */
  async function rewrite(
    editor: Awaited<ReturnType<typeof openEditor>>,
    change: (text: string) => string,
    choice: 'auto' | 'selection' | 'paragraph' | 'draft' = 'auto',
  ) {
    // A refused capture is handed back as it is, and no text is applied. Otherwise the captured
    // "abc", with a `change` to upper case, goes back as "ABC" under the id of that same capture.
    const captured = await editor.ask<'capture'>({ type: 'capture', choice, kind: 'replace' });
    if (!captured.ok) return captured;
    return editor.ask<'apply'>({ type: 'apply', captureId: captured.id, text: change(captured.text) });
  }

  /** Sends what a keyboard does on which acute accents have a key of their own. */
  async function type(text: string): Promise<void> {
    const keyboard = insideOf(shell).sessions.session(view);
    const press = (key: string, how: object) =>
      keyboard.send('Input.dispatchKeyEvent', { type: 'keyDown', key, ...how });
    for (const letter of text) {
      // Decomposed, "é" is an "e" and an accent, so its length is 2, while "a" stays at 1. An
      // emoji has length 2 as well, being two code units, and takes the branch for composed
      // letters too.
      const isComposed = letter.normalize('NFD').length > 1;
      if (!isComposed) await press(letter, { text: letter });
      else {
        // The key comes as "Process", as when an input method has taken it. The bare accent then
        // stands as a composition with the cursor behind it, until the finished letter is inserted
        // in its place.
        await press('Process', { windowsVirtualKeyCode: 229 });
        await keyboard.send('Input.imeSetComposition', { text: '´', selectionStart: 1, selectionEnd: 1 });
        await press('Process', { windowsVirtualKeyCode: 229 });
        await keyboard.send('Input.insertText', { text: letter });
      }
    }
  }

  return { site, shell, view, heard, world, openEditor, rewrite, type };
}
