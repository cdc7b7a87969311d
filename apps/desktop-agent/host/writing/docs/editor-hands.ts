// What a person's hands could do in a document: press keys, copy and paste. No script of ours is in its page.
import type { KeyPress, KeyStroke, Modifiers, PageView } from '#shell/types/index.ts';
import { type ClipboardGuard, lineEndings } from './clipboard-guard.ts';
import { compare, selectionText } from './document-text.ts';

const SELECTION_WAIT_MS = 1_500;
const POLL_STEP_MS = 25;
const KEY_GAP_MS = 25;
/** How long a key of ours may take to be told of. Until then it looks like the person's. */
const OWN_EVENT_GRACE_MS = 3_000;
/** The longest text that is taken at once: about a page. */
export const WHOLE_DOCUMENT_MAX_CHARS = 4_000;

/** What a step did to the person's clipboard. */
export interface ClipboardFlags {
  unrestored: boolean;
  partial: boolean;
}

export type ReadFailure = 'no_focus' | 'clipboard_changed' | 'clipboard_unsupported';
/** `text` is empty when nothing is selected, or when the page didn't let it be copied. */
export type SelectionRead =
  { readonly ok: true; readonly text: string } | { readonly ok: false; readonly reason: ReadFailure };

/** Notices whether somebody else used the page meanwhile. */
export interface InputWatch {
  readonly touched: () => boolean;
  rearm(): void;
  expect(...events: readonly ExpectedKey[]): void;
  stop(): void;
}

type ExpectedKey = Pick<KeyPress, 'type' | 'key'> & Partial<Modifiers>;

export function createEditorHands(parts: {
  readonly clipboard: ClipboardGuard;
  readonly platform: NodeJS.Platform;
  readonly sleep: (ms: number) => Promise<unknown>;
  readonly now: () => number;
  readonly random: () => string;
}) {
  const { clipboard, sleep, now } = parts;
  const isMac = parts.platform === 'darwin';
  const editing: Partial<Modifiers> = isMac ? { meta: true } : { control: true };
  const byParagraph: Partial<Modifiers> = isMac ? { alt: true } : { control: true };
  /**
   * The watches over what the person does, one for each view: a capture holds it until its answer has been
   * applied.
   */
  const held = new Map<number, InputWatch>();

  function watch(view: PageView): InputWatch {
    const expected: (ExpectedKey & { readonly until: number })[] = [];
    let foreign = 0;
    const ends = [
      // Comes for everything that is pressed; for a key, right before the key itself.
      view.on('pressed', () => {
        foreign += 1;
      }),
      view.on('key', (press) => {
        const index = expected.findIndex((own) => own.until >= now() && isSameKey(own, press));
        if (index < 0) return;
        expected.splice(index, 1);
        foreign -= 1;
      }),
    ];
    return {
      touched: () => foreign > 0,
      rearm() {
        foreign = 0;
      },
      expect: (...events) =>
        expected.push(...events.map((own) => ({ ...own, until: now() + OWN_EVENT_GRACE_MS }))),
      stop: () => ends.forEach((end) => void end()),
    };
  }

  function hold(view: PageView): InputWatch {
    drop(view.id);
    const made = watch(view);
    held.set(view.id, made);
    return made;
  }

  function drop(viewId: number): void {
    held.get(viewId)?.stop();
    held.delete(viewId);
  }

  async function press(view: PageView, stroke: KeyStroke): Promise<void> {
    held.get(view.id)?.expect({ ...stroke, type: 'keyDown' }, { ...stroke, type: 'keyUp' });
    await view.press(stroke);
    await sleep(2 * KEY_GAP_MS);
  }

  /** Copies or pastes by the engine's own command, which it takes as a key press without a key. */
  async function edit(view: PageView, command: 'copy' | 'paste'): Promise<void> {
    held.get(view.id)?.expect({ type: 'keyDown', key: '' });
    await view.edit(command);
  }

  /** Whether the clipboard has a copy of this editor's, by what that puts beside it. */
  async function isCopiedInDocs(): Promise<boolean> {
    const { html = '' } = await clipboard.read().catch(() => ({ html: '' }));
    return /docs-internal-guid/i.test(html);
  }

  async function readSelection(view: PageView, flags: ClipboardFlags): Promise<SelectionRead> {
    await view.focus();
    if (!view.state.focused) return { ok: false, reason: 'no_focus' };
    const saved = await clipboard.snapshot();
    if (!saved.ok) return { ok: false, reason: 'clipboard_unsupported' };
    if (saved.lossy) flags.partial = true;

    const marker = `orvanta-${parts.random()}`;
    let copied: string | undefined;
    let isForeign = false;
    try {
      await clipboard.put(marker);
      await edit(view, 'copy');
      const until = now() + SELECTION_WAIT_MS;
      for (let look = 0; look < SELECTION_WAIT_MS / POLL_STEP_MS && now() <= until; look++) {
        await sleep(POLL_STEP_MS);
        const { text = '' } = await clipboard.read();
        if (text === marker) continue;
        copied = text;
        isForeign = text !== '' && !(await isCopiedInDocs());
        break;
      }
    } catch {
      copied = undefined;
    }
    const isUnfocused = !view.state.focused;
    // A copy that may be somebody else's is the person's newest, and stays.
    const ours = isForeign || isUnfocused ? marker : (copied ?? marker);
    if (!(await clipboard.restore(saved.saved, ours))) flags.unrestored = true;
    if (isUnfocused) return { ok: false, reason: 'no_focus' };
    if (isForeign) return { ok: false, reason: 'clipboard_changed' };
    return { ok: true, text: copied ?? '' };
  }

  async function selectParagraphAtCaret(
    view: PageView,
    flags: ClipboardFlags,
  ): Promise<ReadFailure | undefined> {
    await press(view, { key: 'ArrowLeft', shift: true });
    const before = await readSelection(view, flags);
    if (!before.ok) return before.reason;
    const copied = lineEndings(before.text);
    if (copied) await press(view, { key: 'ArrowRight' });
    const isAtStart = copied === '' || (copied.includes('\n') && copied.trim() === '');
    // At a paragraph's start this key would go to the one before.
    if (!isAtStart) await press(view, { key: 'ArrowUp', ...byParagraph });
    await press(view, { key: 'ArrowDown', ...byParagraph, shift: true });
    return undefined;
  }

  /**
   * Widens the selection from the caret's paragraph to about a page around it. False when it cannot be told where that
   * lies.
   */
  async function widenToPage(
    view: PageView,
    document: string | undefined,
    paragraph: string,
  ): Promise<boolean> {
    if (document === undefined) return false;
    const lines = document.replace(/\n+$/, '').split('\n');
    const wanted = compare(paragraph);
    const found = lines.flatMap((line, index) => (compare(line) === wanted ? [index] : []));
    const [at] = found;
    if (at === undefined || found.length > 1) return false;
    const [first, last] = pageAround(lines, at);
    if (first === last) return false;
    await press(view, { key: 'ArrowLeft' });
    for (let line = first; line < at; line++) await press(view, { key: 'ArrowUp', ...byParagraph });
    for (let line = first; line <= last; line++)
      await press(view, { key: 'ArrowDown', ...byParagraph, shift: true });
    return true;
  }

  /**
   * Makes sure that there is only a caret, and no selection. That nothing could be copied looks just like an empty one,
   * and pasting over one that nobody saw would erase it. So a neighbouring character has to be copied first.
   */
  async function findCaret(
    view: PageView,
    flags: ClipboardFlags,
    isEmpty: boolean,
  ): Promise<ReadFailure | 'selection_unclear' | undefined> {
    for (const [there, back] of [
      ['ArrowLeft', 'ArrowRight'],
      ['ArrowRight', 'ArrowLeft'],
    ] as const) {
      await press(view, { key: there, shift: true });
      const read = await readSelection(view, flags);
      if (!read.ok) return read.reason;
      if (!read.text) continue;
      await press(view, { key: back });
      return undefined;
    }
    return isEmpty ? undefined : 'selection_unclear';
  }

  return Object.freeze({
    watch,
    hold,
    drop,
    readSelection,
    selectParagraphAtCaret,
    widenToPage,
    findCaret,
    paste: (view: PageView) => edit(view, 'paste'),
    collapseToEnd: (view: PageView) => press(view, { key: 'ArrowRight' }),
    selectAll: (view: PageView) => press(view, { key: 'a', ...editing }),
    undo: (view: PageView) => press(view, { key: 'z', ...editing }),
    selectedText: selectionText,
  });
}

function isSameKey(own: ExpectedKey, press: KeyPress): boolean {
  const name = (key: string) => (key === 'Unidentified' ? '' : key.toLowerCase());
  return (
    own.type === press.type &&
    name(own.key) === name(press.key) &&
    (['control', 'alt', 'shift', 'meta'] as const).every((held) => (own[held] ?? false) === press[held])
  );
}

/** The first and the last line of about one page. It grows below and above in turn, until neither fits. */
export function pageAround(
  lines: readonly string[],
  at: number,
  limit = WHOLE_DOCUMENT_MAX_CHARS,
): readonly [number, number] {
  let [first, last, size] = [at, at, lines[at]?.length ?? 0];
  let failures = 0;
  for (let isBelow = true; failures < 2; isBelow = !isBelow) {
    const line = lines[isBelow ? last + 1 : first - 1];
    if (line === undefined || size + 1 + line.length > limit) {
      failures += 1;
      continue;
    }
    failures = 0;
    size += 1 + line.length;
    if (isBelow) last += 1;
    else first -= 1;
  }
  return [first, last];
}
