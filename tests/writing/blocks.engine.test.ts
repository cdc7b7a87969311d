import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';

import { writingPagesOnOneEngine } from '../../apps/desktop-agent/host/writing/testing/open-writing-page.ts';
import { findOptionalPeer, npmPeer } from '../peers/peer.ts';
import { serveWordpress, wordpress } from '../peers/wordpress.ts';

const openWritingPage = writingPagesOnOneEngine();

const editorjs = await findOptionalPeer(npmPeer('@editorjs/editorjs', '2.31.7'));

const LETTER = 'I have <b>recieved</b> it. We meet.';
const PATIENT = { timeout: 90_000, interval: 200 };

type World = Awaited<ReturnType<typeof openWritingPage>>;

/** The page's `held` gives what the editor would save: the letter, and an empty paragraph below. */
async function writeInBlocks({ view, openEditor, rewrite }: World): Promise<void> {
  const held = () => view.evaluate('globalThis.held()', { world: 'page' });
  const openIn = async (paragraph: number) => {
    await view.evaluate(`{ const block = document.querySelectorAll('p.rich-text, .ce-paragraph')[${paragraph}];
      block.focus(); getSelection().selectAllChildren(block); getSelection().collapseToEnd(); }`);
    return openEditor();
  };
  await vi.waitFor(async () => expect(await held()).toEqual([LETTER]), PATIENT);

  const below = await openIn(1);
  const place = await below.ask<'capture'>({ type: 'capture', choice: 'draft', kind: 'brief' });
  if (!place.ok) throw new Error(place.reason);
  const added = await below.ask<'apply'>({ type: 'apply', captureId: place.id, text: 'See you.\n\nAnna' });
  expect(added).toMatchObject({ ok: true, insert: true });
  expect(await held()).toEqual([LETTER, 'See you.<br><br>Anna']);
  expect(await below.ask({ type: 'undo' })).toEqual({ ok: true });
  expect(await held()).toEqual([LETTER]);

  const above = await openIn(0);
  const parted = (text: string) => text.replace('recieved', 'received').replace('. We', '.\n\nWe');
  expect(await rewrite(above, parted, 'draft')).toMatchObject({ ok: true });
  expect(await held()).toEqual([parted(LETTER).replace('\n\n', '<br><br>')]);
  expect(await above.ask({ type: 'undo' })).toEqual({ ok: true });
  expect(await held()).toEqual([LETTER]);
}

test.skipIf(!editorjs)('in Editor.js an answer of two paragraphs stays in its block', async () => {
  const file = join(editorjs ?? '', 'node_modules/@editorjs/editorjs/dist/editorjs.umd.js');
  const blocks = [LETTER, ''].map((text) => ({ type: 'paragraph', data: { text } }));
  const world = await openWritingPage({
    '/': `<!doctype html><meta charset="utf-8"><div id="editor"></div>
      <script>${(await readFile(file, 'utf8')).replaceAll('</script', '<\\/script')}</script>
      <script>const made = new EditorJS({ holder: 'editor', data: ${JSON.stringify({ blocks })} });
        globalThis.held = async () => (await made.save()).blocks.map(({ data }) => data.text);</script>`,
  });
  await world.view.load(`${world.site.origin}/`);
  await world.view.focus();
  await writeInBlocks(world);
});

test.skipIf(!wordpress)('in WordPress, too, and a title takes only one line', async () => {
  await using blog = await serveWordpress();
  const world = await openWritingPage({});
  const { view, openEditor } = world;
  const inPage = (script: string) => view.evaluate(script, { world: 'page' });
  await view.load(`${blog.origin}/wp-login.php`);
  await view.focus();
  await inPage(`user_login.value = ${JSON.stringify(blog.admin.name)};
    user_pass.value = ${JSON.stringify(blog.admin.password)}; setTimeout(() => loginform.submit())`);
  await vi.waitFor(() => expect(view.mainFrame.url).toContain('/wp-admin/'), PATIENT);
  await view.load(`${blog.origin}/wp-admin/post-new.php`);
  await vi.waitFor(
    () =>
      inPage(`{
        document.querySelector('.editor-post-title__input').focus();
        const { dispatch, select } = wp.data;
        if (select('core/edit-post').isFeatureActive('welcomeGuide'))
          dispatch('core/edit-post').toggleFeature('welcomeGuide');
        const blocks = ${JSON.stringify([LETTER, ''])}.map((content) => wp.blocks.createBlock('core/paragraph', { content }));
        dispatch('core/block-editor').resetBlocks(blocks);
        globalThis.held = () => select('core/block-editor').getBlocks().map(({ attributes }) => attributes.content).filter(Boolean);
        void 0;
      }`),
    PATIENT,
  );
  await writeInBlocks(world);

  await view.evaluate(`document.querySelector('.editor-post-title__input').focus()`);
  const title = await openEditor();
  const place = await title.ask<'capture'>({ type: 'capture', choice: 'draft', kind: 'brief' });
  if (!place.ok) throw new Error(place.reason);
  const answer = await title.ask<'apply'>({ type: 'apply', captureId: place.id, text: 'Hi.\n\nAnna' });
  expect(answer).toEqual({ ok: false, reason: 'unsafe' });
  expect(await inPage('globalThis.held()')).toEqual([LETTER]);
});
