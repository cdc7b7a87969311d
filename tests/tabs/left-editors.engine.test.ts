import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';

import {
  crash,
  type TestTabs,
  tabsOnOneEngine,
} from '../../apps/desktop-agent/host/tabs/testing/open-test-tabs.ts';
import { startTestSite } from '../../apps/desktop-agent/shell/testing/test-site.ts';
import { editorPage, editorPeers } from '../peers/editors.ts';

const openTestTabs = tabsOnOneEngine();

const areInstalled = (name: keyof typeof editorPeers) => editorPeers[name].folder;
const names = (['tinymce in a frame', 'ckeditor', 'tiptap', 'slate', 'draft'] as const).filter(areInstalled);
const correctedIn = (['quill', 'ckeditor', 'tiptap', 'lexical', 'slate', 'draft'] as const).filter(
  areInstalled,
);

/** A tab with the editor, and what that makes of its text. */
async function openLetter(stage: TestTabs, origin: string) {
  await stage.openWindow();
  const url = `${origin}/letter`;
  const tab = await stage.open(url);
  const { view } = tab;
  const markup = () =>
    view.evaluate('(globalThis.markupOfModel ?? globalThis.textOfModel)?.()', { world: 'page' });
  return { url, tab, view, markup };
}

test.each(names)('paragraphs in %s are still paragraphs when their page comes back', async (name) => {
  await using site = await startTestSite({ '/letter': await editorPage(name, ['']) });
  await using stage = await openTestTabs();
  const { url, tab, view, markup } = await openLetter(stage, site.origin);
  await expect.poll(markup).toBeDefined();
  await view.focus();
  await view.evaluate(`(document.querySelector('[contenteditable=true]') ??
    document.querySelector('iframe').contentDocument.body).focus()`);
  for (const key of ['a', 'Enter', 'b', 'Enter', 'Enter', 'c']) await view.press({ key });
  await expect.poll(stage.leftPages, { timeout: 20_000 }).toMatch(/a\\nb\\n\\nc/);
  const written = await markup();
  expect(written).toMatch(/<p>a<\/p>\s*<p>b<\/p>\s*<p>.*<\/p>\s*<p>c<\/p>|^a\nb\n\nc$/);

  await crash(stage, tab);
  await stage.tabs.reloadBrowserPage(tab);
  await stage.loaded(url);
  await expect.poll(markup).toBe(written);
});

/** Lists as each editor itself writes them. */
const LISTS = [
  ['quill', 'bullet', '<ul><li>a</li><li class="ql-indent-1">b</li></ul>'],
  ['quill', 'task', '<ol><li data-list="checked">a</li><li data-list="unchecked">b</li></ol>'],
  [
    'tiptap',
    'task',
    `<ul data-type="taskList"><li data-type="taskItem" data-checked="true"><p>a</p></li>
      <li data-type="taskItem" data-checked="false"><p>b</p></li></ul>`,
  ],
  [
    'ckeditor',
    'task',
    `<ul class="todo-list"><li><label class="todo-list__label"><input type="checkbox" checked="checked">
      <span class="todo-list__label__description">a</span></label></li>
      <li><label class="todo-list__label"><input type="checkbox"><span class="todo-list__label__description">b</span></label></li></ul>`,
  ],
  [
    'lexical',
    'task',
    `<ul __lexicallisttype="check"><li role="checkbox" aria-checked="true">a</li>
      <li role="checkbox" aria-checked="false">b</li></ul>`,
  ],
] as const;

test.each(LISTS.filter(([name]) => areInstalled(name)))(
  'in %s a %s list comes back as what it was',
  async (name, _, list) => {
    await using site = await startTestSite({ '/letter': await editorPage(name, ['']) });
    await using stage = await openTestTabs();
    const { url, tab, view, markup } = await openLetter(stage, site.origin);
    await expect.poll(markup).toBeDefined();
    await view.focus();
    await view.evaluate(`document.querySelector('[contenteditable=true]').focus()`);
    await view.press({ key: 'x' });
    await expect.poll(markup).toContain('x');
    await view.evaluate(`{
      const editor = document.querySelector('[contenteditable=true]');
      getSelection().selectAllChildren(editor);
      document.dispatchEvent(new Event('selectionchange'));
      const clipboardData = new DataTransfer();
      clipboardData.setData('text/html', ${JSON.stringify(list.replace(/\n\s+/g, ''))});
      editor.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }));
    }`);
    await expect.poll(markup).toMatch(/<li.*a.*<li.*b/s);
    const written = await markup();
    await expect.poll(stage.leftPages, { timeout: 20_000 }).toMatch(/b(?:\\n)?",\s+"markup"/);

    await crash(stage, tab);
    await stage.tabs.reloadBrowserPage(tab);
    await stage.loaded(url);
    await expect.poll(markup).toBe(written);
  },
);

test.each(correctedIn)('words corrected in %s come back between the formats of the others', async (name) => {
  const letter = `<p>Dear Anna,</p><p>I have <strong>recieved</strong> all the the files. We meats at the
    <a href="https://example.com/plan">new plan</a> on tomorow.</p><p>Bob</p>`;
  const page = await editorPage(name, [], letter.replace(/\n\s+/, ' '));
  await using site = await startTestSite({ '/letter': `${page}<input id="search">` });
  await using stage = await openTestTabs();
  const { url, tab, view, markup } = await openLetter(stage, site.origin);
  await expect.poll(markup).toContain('tomorow');
  await view.focus();
  const inEditor = (script: string) =>
    view.evaluate(`{
      const editor = document.querySelector('[contenteditable=true]') ?? document.querySelector('iframe').contentDocument.body;
      const selection = editor.ownerDocument.getSelection();
      ${script} }`);
  await inEditor('editor.focus()');
  for (const [old, fresh] of [
    ['ie', 'ei'],
    ['the the', 'the'],
    ['ats', 'et'],
    ['on tomorow', 'tomorrow'],
    ['Bob', 'So long,'],
  ] as const) {
    await inEditor(`const nodes = editor.ownerDocument.createTreeWalker(editor, NodeFilter.SHOW_TEXT);
      while (nodes.nextNode() && !nodes.currentNode.data.includes('${old}'));
      const at = nodes.currentNode.data.indexOf('${old}');
      selection.setBaseAndExtent(nodes.currentNode, at, nodes.currentNode, at + ${old.length});`);
    await sleep(200);
    await view.insertText(fresh);
    await expect.poll(markup).toContain(fresh.split(' ')[0]);
  }
  await view.press({ key: 'Enter' });
  await view.insertText('Rob');
  await expect.poll(markup).toContain('Rob');
  const written = await markup();
  await expect.poll(stage.leftPages, { timeout: 20_000 }).toMatch(/So long,\\nR/);

  await crash(stage, tab);
  await stage.tabs.reloadBrowserPage(tab);
  await stage.loaded(url);
  await expect.poll(markup).toContain('tomorow');
  await view.evaluate('search.focus()');
  await expect.poll(markup).toContain('Rob');
  // Whoever writes beside it meanwhile keeps the keyboard.
  await view.press({ key: 'x' });
  await expect.poll(markup).toBe(written);
  expect(await view.evaluate('search.value')).toBe('x');
});
