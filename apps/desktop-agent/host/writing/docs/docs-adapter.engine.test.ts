import { expect, onTestFinished, test } from 'vitest';
import type { EditorAnswers, EditorCommand, EditorRefusal } from '#shared/writing/editor.ts';
import { shellsOnOneEngine } from '#shell/testing/shells-on-one-engine.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import type { PageView } from '#shell/types/index.ts';
import { createDocsAdapter } from './docs-adapter.ts';

const startShell = shellsOnOneEngine({ oneWindow: true });

const ADDRESS = 'https://docs.google.com/document/d/sample/edit?tab=t.0';

/** Behaves like the editor: it marks its copies, and moves by paragraph with Control. `locked` takes no paste, and `careless` only deletes. */
const EDITOR = `<!doctype html><title>Document</title><textarea id="text" rows="20" cols="80" autofocus></textarea><script>
  text.addEventListener('copy', (event) => {
    const selected = text.value.slice(text.selectionStart, text.selectionEnd);
    event.preventDefault();
    if (!selected) return;
    event.clipboardData.setData('text/plain', selected);
    event.clipboardData.setData('text/html', '<b id="docs-internal-guid-1">' + selected + '</b>');
  });
  text.addEventListener('paste', (event) => {
    if (window.locked || window.careless) event.preventDefault();
    if (window.careless) document.execCommand('delete');
  });
  text.addEventListener('keydown', (event) => {
    const isUp = event.key === 'ArrowUp';
    if (!event.ctrlKey || !(isUp || event.key === 'ArrowDown')) return;
    event.preventDefault();
    const { value, selectionStart: start, selectionEnd: end } = text;
    if (isUp) {
      const at = value.lastIndexOf('\\n', start - 2) + 1;
      text.setSelectionRange(at, at);
    } else {
      const next = value.indexOf('\\n', end + 1);
      text.setSelectionRange(start, next < 0 ? value.length : next);
    }
  });
</script>`;

async function open(text: string, url = ADDRESS) {
  const stack = new AsyncDisposableStack();
  onTestFinished(() => stack.disposeAsync());
  const site = stack.use(await startTestSite({ '/': EDITOR }));
  const { shell, openWindow, partition } = stack.use(await startShell());
  const window = await openWindow();
  const bounds = { x: 0, y: 0, width: 900, height: 600 };
  const page = await shell.views.create({ window, partition, bounds, visible: true });
  await page.load(site.origin);
  await page.focus();
  await expect.poll(() => page.evaluate('document.hasFocus()')).toBe(true);
  await page.evaluate(`text.value = ${JSON.stringify(text)}; text.focus()`);
  const read = () => page.evaluate('text.value') as Promise<string>;

  /** The page as it would be at the editor's own address. */
  const view = Object.create(page, {
    state: { get: () => ({ ...page.state, url }) },
  }) as PageView;
  const adapter = createDocsAdapter({
    clipboard: shell.clipboard,
    platform: 'linux',
    async fetchExport() {
      const text = await read();
      if (text === '') panel.close();
      return { status: 200, body: Buffer.from(`\ufeff${text}`) };
    },
  });
  /** Whoever closes it lets the text be. */
  const panel = {
    isOpen: true,
    close() {
      panel.isOpen = false;
      adapter.release(view.id);
    },
  };
  const session = { view, editorId: 'docs', binding: adapter.bind(view) ?? '' };
  const ask = <Type extends EditorCommand['type']>(command: Extract<EditorCommand, { type: Type }>) =>
    adapter.command(session, command, { current: () => panel.isOpen }) as unknown as Promise<
      EditorAnswers[Type] | EditorRefusal
    >;
  const select = (from: number, to = from) =>
    page.evaluate(`text.focus(); text.setSelectionRange(${from}, ${to})`);

  async function rewrite(choice: 'auto' | 'paragraph' | 'draft', kind: 'replace' | 'brief', written: string) {
    const captured = await ask<'capture'>({ type: 'capture', choice, kind });
    if (!captured.ok) return captured;
    const applied = await ask<'apply'>({ type: 'apply', captureId: captured.id, text: written });
    return { captured: captured.text, ...applied };
  }
  return { shell, page, panel, read, ask, select, rewrite };
}

test('a document is changed with its own keys, and the clipboard is as it was', async () => {
  const { shell, page, read, ask, select, rewrite } = await open('The first.\nMe and him goes.\nThe last.');
  const mine = { text: 'Mine', html: '<i>Mine</i>' };
  await shell.clipboard.write(mine);

  await select(22, 26);
  expect(await rewrite('auto', 'replace', 'go')).toEqual({
    captured: 'goes',
    ok: true,
    mode: 'selection',
    insert: false,
    words: null,
  });
  expect(await read()).toBe('The first.\nMe and him go.\nThe last.');
  expect((await shell.clipboard.read()).text).toBe('Mine');
  expect(await ask({ type: 'undo' })).toEqual({ ok: true });
  expect(await read()).toBe('The first.\nMe and him goes.\nThe last.');

  await select(0);
  expect(await rewrite('draft', 'replace', 'One & two.\nThree.')).toMatchObject({ ok: true, mode: 'draft' });
  expect(await read()).toBe('One & two.\nThree.');
  await select(18);
  expect(await rewrite('auto', 'brief', ' Four. ')).toMatchObject({ ok: true, insert: true, words: 1 });
  expect(await read()).toBe('One & two.\nThree.Four.');

  // Somebody who may only read the document.
  await page.evaluate('window.locked = true', { world: 'page' });
  await select(0, 3);
  expect(await rewrite('auto', 'replace', 'Zero')).toMatchObject({ ok: false, reason: 'not_applied' });
  await page.evaluate('window.locked = false', { world: 'page' });

  await select(0, 3);
  const captured = await ask<'capture'>({ type: 'capture', choice: 'auto', kind: 'replace' });
  await page.pointer({ type: 'click', x: 300, y: 20 });
  const late = { type: 'apply', captureId: captured.ok ? captured.id : '', text: 'Zero' } as const;
  expect(await ask(late)).toMatchObject({ ok: false, reason: 'stale' });
  expect(await read()).toBe('One & two.\nThree.Four.');
  expect((await shell.clipboard.read()).text).toBe('Mine');
});

test('whoever closes the panel has the old text, and their next key deletes none of it', async () => {
  const text = 'The first.\nMe and him goes.';
  const { page, panel, read, ask, select, rewrite } = await open(text, ADDRESS.replace(/\?.*/, ''));
  const type = async () => {
    await page.insertText('!');
    return (await read()).replace('!', '');
  };
  await select(0);
  await ask({ type: 'capture', choice: 'draft', kind: 'replace' });
  expect(await page.evaluate('String(getSelection())')).toBe(text);
  panel.close();
  await expect.poll(() => page.evaluate('text.selectionStart === text.selectionEnd')).toBe(true);
  expect(await type()).toBe(text);

  // Right after the old text was taken away.
  panel.isOpen = true;
  await page.evaluate('window.careless = true', { world: 'page' });
  expect(await rewrite('draft', 'replace', 'New')).toMatchObject({ ok: false, reason: 'reverted' });
  expect(panel.isOpen).toBe(false);
  expect(await type()).toBe(`${text}!`);
});
