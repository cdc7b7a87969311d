/*
 * Runs tab closing through the calls that a page makes on the host, with windows and a test site
 * set up anew in each test. Tabs are opened, closed, and then looked for in the list of recently
 * closed ones; reopening is checked by what is pushed to the window, since it is the page that
 * creates the tab again. The last test covers the question that comes before closing.
 */
import { expect, test } from 'vitest';

import { startTestSite } from '#shell/testing/test-site.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import { tabsOnOneEngine } from '../testing/open-test-tabs.ts';

const openTestTabs = tabsOnOneEngine();

test('closed tabs can be had back, but a private one leaves nothing behind', async () => {
  await using site = await startTestSite();
  // Declared after the site, so it is disposed first and the site outlives the pages that show it.
  await using stage = await openTestTabs();
  const { host, tabs, shell } = stage;
  const window = await stage.openWindow();
  const open = async (path: string, options = {}) => {
    await host.create({ url: `${site.origin}${path}`, ...options });
    return stage.loaded(`${site.origin}${path}`);
  };

  const first = await open('/first', { spaceId: 'work' });
  const deferred = await host.create({
    url: `${site.origin}/later?token=secret`,
    title: 'Later',
    activate: false,
    deferLoad: true,
  });
  const [one, other] = [await open('/one', { incognito: true }), await open('/other', { incognito: true })];
  await one.view.evaluate('document.cookie = "visitor=1"');
  const cookies = () => shell.partitions.get(one.partition).cookies.get();
  // The order matters: the list puts the newest first, so `deferred` gets index 0 and `first`
  // index 1, while the private `one` gets no entry.
  for (const { id } of [first, deferred, one]) await host.closePage(id);
  // `other` still uses the same private partition, so the cookie outlives the tab that set it;
  // closing `other` clears it.
  expect(await cookies()).toHaveLength(1);
  await host.closePage(other.id);
  expect(await cookies()).toEqual([]);
  expect((await open('/again', { incognito: true })).partition).not.toBe(one.partition);

  const later = { index: 0, title: 'Later', url: `${site.origin}/later?token=secret`, spaceId: null };
  expect((await host.getRecentlyClosed()).entries).toMatchObject([
    later,
    { index: 1, url: `${site.origin}/first`, spaceId: 'work' },
  ]);
  // With two entries only 0 and 1 are valid: 2 is past the end, 0.5 is no integer and -1 is below
  // the range.
  for (const index of [2, 0.5, -1]) expect(await host.reopenRecentlyClosed(index)).toEqual({ ok: false });
  expect(tabs.reopenRecentlyClosed(undefined, 0)).toBe(false);
  expect(await host.reopenRecentlyClosed(1)).toEqual({ ok: true });
  expect(stage.pushed(window, 'reopenTab')).toMatchObject([{ url: `${site.origin}/first`, spaceId: 'work' }]);
  // The entry is no longer offered once the window has been sent the tab, though nothing has
  // created it yet.
  expect((await host.getRecentlyClosed()).entries).toMatchObject([later]);

  // What is deleted from the history isn't offered here either. The history knows it without the secret.
  await host.removeHistory([`${site.origin}/first`]);
  expect((await host.getRecentlyClosed()).entries).toMatchObject([later]);
  await host.removeHistory([`${site.origin}/later`]);
  expect((await host.getRecentlyClosed()).entries).toEqual([]);
});

test('an empty tab can be had back if something was written beside it', async () => {
  await using stage = await openTestTabs();
  const { host, tabs } = stage;
  const window = await stage.openWindow();
  tabs.restoreBrowserSessionState(window);
  const [written, empty] = [
    await host.create({ url: 'about:blank', addressEntry: true }),
    await host.create({ url: 'about:blank', addressEntry: true }),
  ];
  // A blank page counts as empty when it closes, unless it is noted here. Both tabs are closed
  // below, but just one makes an entry.
  tabs.noteWrittenBeside(window, [written.id]);
  for (const { id } of [written, empty]) await host.closePage(id);
  expect((await host.getRecentlyClosed()).entries).toMatchObject([{ url: 'about:blank' }]);

  expect(await host.reopenRecentlyClosed(0)).toEqual({ ok: true });
  const [closed] = stage.pushed(window, 'reopenTab');
  expect(closed).toMatchObject({ returning: { tabId: written.id } });
  // Plays the page's part: what was pushed goes back to `create` as it is, with the old tab id
  // under `returning`.
  await host.create(closed);
  expect((await host.getRecentlyClosed()).entries).toEqual([]);
});

test('a conversation that closed with its window can be had back until it is open elsewhere', async () => {
  await using stage = await openTestTabs();
  const { host, preferences, workspace } = stage;
  const [first, second] = [await stage.openWindow(), await stage.openWindow()];
  // Each call replaces the whole preference, so a window that is left out has no conversations
  // stored any more.
  const inStrips = (...strips: readonly (readonly [ShellWindow, ...string[]])[]) => {
    const tasks = strips.map(([window, ...ids]) => [
      workspace.contextOf(window).key,
      ids.map((id) => ({ id, title: `About ${id}`, spaceId: null, minimized: false, place: 0 })),
    ]);
    preferences.set('openTaskTabs', JSON.stringify(Object.fromEntries(tasks)));
  };
  const closed = async () => (await host.getRecentlyClosed()).entries.map(({ title, url }) => [title, url]);

  inStrips([second, 'tea', 'sea']);
  await second.close();
  const sea = ['About sea', 'orvanta://tasks/sea'];
  // Polled, so that nothing depends on the list being filled by the time `close()` resolves.
  await expect.poll(closed).toEqual([['About tea', 'orvanta://tasks/tea'], sea]);
  // The closed window's strip still holds both, but 'tea' is now open in the first window too, so
  // only 'sea' is offered.
  inStrips([first, 'tea'], [second, 'tea', 'sea']);
  expect(await closed()).toEqual([sea]);
  // Without the second window's strip there is no task left to describe its entry by, so that is
  // passed over.
  inStrips([first, 'tea']);
  expect(await closed()).toEqual([]);

  // Nobody can have it back then, so no other window may take it for its own.
  inStrips([first, 'tea'], [second, 'sea']);
  stage.tabs.forgetRecentlyClosed();
  const { key } = workspace.contextOf(first);
  // Forgetting everything removes the last entry that names the closed window, and its
  // conversations go with it. The first window has no entry either, but keeps its own because it
  // is open.
  expect(Object.keys(JSON.parse(preferences.get('openTaskTabs') ?? ''))).toEqual([key]);
});

test('the person is asked before a page that objects is closed, once, and no other page holds its tab', async () => {
  const objecting = '<title>Letter</title><script>onbeforeunload = () => "unsent"</script>';
  await using site = await startTestSite({
    '/letter': objecting,
    '/untouched': objecting,
    '/plain': 'Plain',
  });
  await using stage = await openTestTabs();
  const { host } = stage;
  await stage.openWindow();
  const open = async (path: string) => {
    await host.create({ url: `${site.origin}${path}` });
    return stage.loaded(`${site.origin}${path}`);
  };
  const [letter, untouched, plain] = [await open('/letter'), await open('/untouched'), await open('/plain')];
  // Browsers heed `onbeforeunload` only after the person has interacted with the page. `untouched`
  // gets no gesture and `plain` has no handler, so only `letter` can object.
  for (const { view } of [letter, plain]) await view.evaluate('0', { userGesture: true });
  const asked: string[] = [];
  // Left unresolved, so that the first question is still open when the second request comes.
  const answer = Promise.withResolvers<'stay'>();
  for (const { view } of [letter, untouched, plain])
    view.answerLeave(() => {
      asked.push(view.state.title);
      return answer.promise;
    });

  expect(await host.askToLeavePages([untouched.id])).toEqual({ ok: true });
  expect(await host.askToLeavePages([plain.id])).toEqual({ ok: true });
  const asking = host.askToLeavePages([letter.id]);
  await expect.poll(() => asked).toEqual(['Letter']);
  // The tab is already being asked about, so this is refused at once without a second question.
  expect(await host.askToLeavePages([letter.id])).toEqual({ ok: false });
  answer.resolve('stay');
  expect([await asking, asked.length]).toEqual([{ ok: false }, 1]);

  // The endless loop keeps the page from answering, so the call isn't awaited. A page that hangs
  // must not block its own closing, and the `true` below also shows that the earlier question no
  // longer holds the tab.
  void letter.view.evaluate('while (true);').catch(() => {});
  expect(await host.askToLeavePages([letter.id])).toEqual({ ok: true });
  expect(asked).toHaveLength(1);
});
