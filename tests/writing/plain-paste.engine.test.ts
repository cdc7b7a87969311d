/*
 * Loads a page that holds a real medium-editor, has two misspelt words corrected through the
 * writing page's editor, and compares the HTML the editor itself reports before the correction,
 * after it and after undo.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';

import { writingPagesOnOneEngine } from '../../apps/desktop-agent/host/writing/testing/open-writing-page.ts';
import { findOptionalPeer, npmPeer } from '../peers/peer.ts';

const openWritingPage = writingPagesOnOneEngine();

const medium = await findOptionalPeer(npmPeer('medium-editor', '5.23.3'));

const MAIL = '<p>I have <b>recieved</b> the files.</p><p>We meet <b>tomorow</b></p>';

test.skipIf(!medium)(
  'a corrected word stays bold where editors paste plain text without formats',
  async () => {
    // The fallback only satisfies the type: without the package the test is skipped and this body
    // never runs.
    const source = await readFile(
      join(medium ?? '', 'node_modules/medium-editor/dist/js/medium-editor.js'),
      'utf8',
    );
    // An inlined `</script` would end the element early; `<\/script` means the same inside a
    // JavaScript string.
    const { site, view, openEditor, rewrite } = await openWritingPage({
      '/': `<!doctype html><meta charset="utf-8"><div id="editor">${MAIL}</div>
      <script>${source.replaceAll('</script', '<\\/script')}</script>
      <script>const made = new MediumEditor(editor); globalThis.held = () => made.getContent();</script>`,
    });
    await view.load(`${site.origin}/`);
    await view.focus();
    const held = () => view.evaluate('globalThis.held()', { world: 'page' });
    await vi.waitFor(async () => expect(await held()).toBe(MAIL));
    await view.evaluate(
      'editor.focus(); getSelection().selectAllChildren(editor); getSelection().collapseToEnd()',
    );
    const opened = await openEditor();
    const fix = (text: string) => text.replace('recieved', 'received').replace('tomorow', 'tomorrow');
    // Two words count as changed, one in each paragraph: "recieved" and "tomorow", both inside
    // bold tags that must survive.
    expect(await rewrite(opened, fix, 'draft')).toMatchObject({ ok: true, words: 2 });
    expect(await held()).toBe(fix(MAIL));
    expect(await opened.ask({ type: 'undo' })).toEqual({ ok: true });
    expect(await held()).toBe(MAIL);
  },
);
