import { expect, test } from 'vitest';

import { startTestSite } from '#shell/testing/test-site.ts';
import type { Tab } from '../contract.ts';
import { sendForm, TAB_AREA, type TestTabs, tabsOnOneEngine } from '../testing/open-test-tabs.ts';

const openTestTabs = tabsOnOneEngine();

const PAGES = {
  '/form': '<!doctype html><title>Form</title><input><input type="hidden" value="x">',
  '/framed': '<!doctype html><title>Framed</title><iframe src="/shadow"></iframe>',
  '/shadow': '<!doctype html><p><template shadowrootmode="open"><textarea>A draft</textarea></template></p>',
  '/objects': '<!doctype html><script>onbeforeunload = (event) => event.preventDefault()</script>',
};

async function open({ host, loaded }: TestTabs, url: string, options = {}): Promise<Tab> {
  await host.create({ url, bounds: TAB_AREA, ...options });
  return loaded(url);
}

async function typeInto({ view }: Tab, text: string): Promise<void> {
  await view.focus();
  await view.evaluate('document.querySelector("input").focus()');
  await view.insertText(text);
  await expect.poll(() => view.evaluate('document.querySelector("input").value')).toBe(text);
}

test('a full memory costs idle tabs their pages, and never what the person has typed', async () => {
  await using site = await startTestSite(PAGES);
  await using stage = await openTestTabs();
  const { tabs, host } = stage;
  await stage.openWindow();
  const typed = await open(stage, `${site.origin}/form?typed`);
  await typeInto(typed, 'Dear Sam');
  const framed = await open(stage, `${site.origin}/framed`);
  const objects = await open(stage, `${site.origin}/objects`);
  const tasks = await open(stage, `${site.origin}/task`, { taskOwnerId: 'task' });
  const recorded = await open(stage, `${site.origin}/recorded`);
  const answer = await open(stage, `${site.origin}/answer`);
  await sendForm(answer);
  const empty = await open(stage, `${site.origin}/form`);
  const plain = await open(stage, `${site.origin}/plain`);
  const recent = await open(stage, `${site.origin}/recent`);
  const selected = await open(stage, `${site.origin}/selected`);
  tabs.listen({ needsPage: (tab) => tab === recorded });
  for (const [index, tab] of [
    typed,
    framed,
    objects,
    tasks,
    recorded,
    answer,
    empty,
    plain,
    selected,
  ].entries())
    tab.lastActivatedAt = index;

  expect(await tabs.reclaimMemory('moderate')).toEqual([]);
  // Those that must stay come first by age, and must not keep the others from their turn.
  const discarded = () =>
    tabs
      .all()
      .filter((tab) => tab.discardedPage)
      .map(({ id }) => id);
  await expect.poll(() => tabs.reclaimMemory('critical').then(discarded)).toEqual([empty.id, plain.id]);
  expect(await tabs.reclaimMemory('critical')).toEqual([]);
  expect(recent.discardedPage).toBeNull();
  expect(await typed.view.evaluate('document.querySelector("input").value')).toBe('Dear Sam');

  const entry = async () => (await host.listPages()).pages.find(({ id }) => id === empty.id);
  expect(empty.currentUrl).toBe('about:blank');
  expect(await entry()).toMatchObject({ url: `${site.origin}/form`, title: 'Form', discarded: true });
  await host.show({ id: empty.id, resumeOverlay: true });
  expect(await stage.loaded(`${site.origin}/form`)).toBe(empty);
  expect(await entry()).toMatchObject({ discarded: false });
});

test('a minimized tab gives up its page only when nothing is lost with it, and comes back as the last one', async () => {
  await using site = await startTestSite(PAGES);
  await using stage = await openTestTabs();
  const { tabs, host } = stage;
  await stage.openWindow();
  const plain = await open(stage, `${site.origin}/form`);
  const typed = await open(stage, `${site.origin}/form?typed`);
  await typeInto(typed, 'Dear Sam');
  const objects = await open(stage, `${site.origin}/objects`);
  const app = await open(stage, `${site.origin}/app`, { savedAppLaunch: true });
  const tasks = await open(stage, `${site.origin}/task`, { taskOwnerId: 'task' });
  const wanted = await open(stage, `${site.origin}/wanted`);
  const selected = await open(stage, `${site.origin}/selected`);

  const answers = [];
  for (const { id } of [plain, typed, objects, app, tasks, selected])
    answers.push((await host.minimizePage(id)).ok);
  expect(answers).toEqual([true, true, true, true, false, false]);
  const overtaken = tabs.minimizeBrowserPage(wanted.id);
  tabs.presentBrowserView(wanted);
  expect(await overtaken).toBe(false);

  // One that takes long to say that it holds nothing is only hidden, and asked again the next time.
  const minimized = async () => {
    const { pages } = await host.minimizePage(plain.id);
    return pages.flatMap(({ id, discarded, minimized }) => (minimized ? [[id, discarded]] : []));
  };
  await expect.poll(minimized).toEqual([
    [typed.id, false],
    [objects.id, false],
    [app.id, false],
    [plain.id, true],
  ]);
  expect(plain.view.state.closed).toBe(true);

  await host.show({ id: plain.id, resumeOverlay: true });
  expect(await stage.loaded(`${site.origin}/form`)).toMatchObject({ id: plain.id, minimized: false });
  await host.show({ id: typed.id, resumeOverlay: true });
  expect((await host.listPages()).pages.filter((page) => !page.minimized).at(-1)?.id).toBe(typed.id);
});
