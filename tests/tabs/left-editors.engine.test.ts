import { expect, test } from 'vitest';

import { openTestTabs, TAB_AREA } from '../../apps/desktop-agent/host/tabs/testing/open-test-tabs.ts';
import { insideOf } from '../../apps/desktop-agent/shell/shell.ts';
import { startTestSite } from '../../apps/desktop-agent/shell/testing/test-site.ts';
import { editorPage, editorPeers } from '../peers/editors.ts';

const names = (['tinymce in a frame', 'ckeditor', 'tiptap', 'slate', 'draft'] as const).filter(
  (name) => editorPeers[name].folder,
);

test.each(names)('paragraphs in %s are still paragraphs when their page comes back', async (name) => {
  await using site = await startTestSite({ '/letter': await editorPage(name, ['']) });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const url = `${site.origin}/letter`;
  await stage.host.create({ url, bounds: TAB_AREA });
  const tab = await stage.loaded(url);
  const { view } = tab;
  const markup = () =>
    view.evaluate('(globalThis.markupOfModel ?? globalThis.textOfModel)?.()', { world: 'page' });
  await expect.poll(markup).toBeDefined();
  await view.focus();
  await view.evaluate(`(document.querySelector('[contenteditable=true]') ??
    document.querySelector('iframe').contentDocument.body).focus()`);
  for (const key of ['a', 'Enter', 'b', 'Enter', 'Enter', 'c']) await view.press({ key });
  await expect.poll(stage.leftPages, { timeout: 20_000 }).toMatch(/a\\nb\\n\\nc/);
  const written = await markup();
  expect(written).toMatch(/<p>a<\/p>\s*<p>b<\/p>\s*<p>.*<\/p>\s*<p>c<\/p>|^a\nb\n\nc$/);

  insideOf(stage.shell)
    .sessions.session(view)
    .send('Page.crash')
    .catch(() => {});
  await expect.poll(() => view.state.crashed).toBe(true);
  await stage.tabs.reloadBrowserPage(tab);
  await stage.loaded(url);
  await expect.poll(markup).toBe(written);
});
