import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';

import type { SurfacePresentation } from '#shared/tabs/surface.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import { createWorkspaceWindows } from '../../windows/workspace-windows.ts';
import type { SurfaceCoordinator } from '../surface-coordinator.ts';
import type { MinimizedTabRecord } from '../tab.ts';
import { createTabStore, GLOBAL_SPACE_KEY } from '../tab-store.ts';
import { createTabSession } from './tab-session.ts';

const BOUNDS = { x: 0, y: 0, width: 900, height: 600 };

/** One run of the application, whose second window comes back late if at all. */
function start(folder: string) {
  const workspace = createWorkspaceWindows();
  const store = createTabStore(workspace);
  const notices: string[] = [];
  const surfaces = new Map<ShellWindow, Pick<SurfaceCoordinator, 'presentation'>>();
  const session = createTabSession({
    store,
    workspace,
    surfaceOf: (window) => surfaces.get(window),
    addressSecrets: { hide: (text) => text, show: (state) => state },
    tellPerson: (notice) => notices.push(notice),
  });
  const openWindow = (id: number) => {
    const window = {
      id,
      page: {},
      on: () => {},
      state: { closed: false, bounds: BOUNDS },
      normalBounds: BOUNDS,
    } as unknown as ShellWindow;
    workspace.updateContext(window, { key: `window ${id}` });
    workspace.registry.register(window);
    workspace.add(window);
    workspace.windowFocused(window);
    return window;
  };
  const first = openWindow(1);
  const add = (id: string, window: ShellWindow, incognito = false) => {
    const url = `https://${id}.example/`;
    // When its page was made says nothing about when it was seen.
    const lastActivatedAt = store.ordered().length;
    const record = { id, url, incognito, lastActivatedAt, waiting: { minimized: false } };
    store.addMinimized(record as MinimizedTabRecord, window);
    workspace.updateContext(window, { activeBrowserViewId: id });
    if (!incognito) store.noteShown(id);
  };
  /** The UI has something else in the place of the tab's page. */
  const cover = (window: ShellWindow, documentKind: string, committedTabId: string) => {
    workspace.updateContext(window, { activeBrowserViewId: null });
    surfaces.set(window, { presentation: { documentKind, committedTabId } as SurfacePresentation });
  };
  session.useFolder(folder);
  session.resumeWith(({ tabs }) => {
    for (const { tabId } of tabs) add(String(tabId), first);
  });
  return { session, store, notices, workspace, first, openWindow, add, cover };
}

test('a window that is not back yet stays in the session, and the first one keeps its own selection', () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvan-session-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const saved = () => JSON.parse(readFileSync(join(folder, 'browser-session.json'), 'utf8'));
  const other = {
    bounds: BOUNDS,
    maximized: true,
    pageIds: ['c', 'b'],
    selectedId: 'c',
    inFront: true,
    key: 'window 2',
  };

  const maximized = (window: ShellWindow) => {
    const wholeScreen = { x: 0, y: 0, width: 1600, height: 1000 };
    return Object.assign(window, { state: { ...window.state, bounds: wholeScreen, maximized: true } });
  };

  const earlier = start(folder);
  earlier.add('a', earlier.first);
  const second = maximized(earlier.openWindow(2));
  for (const id of ['c', 'b']) earlier.add(id, second);
  earlier.store.noteShown('c');
  earlier.add('private too', second, true);
  // Nothing is left of a private one, not even that it was on screen.
  earlier.add('private', earlier.first, true);
  earlier.session.checkpointBrowserSessionForShutdown();
  expect(saved()).toMatchObject({
    tabs: [{ tabId: 'a', active: true }, { tabId: 'c', active: false }, { tabId: 'b' }],
  });
  expect(saved().otherWindows).toEqual([other]);
  const closedIds = earlier.workspace.windowClosed(second);
  expect(earlier.session.returningTabOf(second, closedIds)).toBe('c');

  const { session, workspace, openWindow } = start(folder);
  session.saveNow();
  expect(saved().otherWindows).toEqual([other]);
  const [awaited] = session.awaitedWindows();
  const back = maximized(openWindow(2));
  for (const id of ['c', 'b']) workspace.registry.assign(id, back);
  workspace.updateContext(back, { activeBrowserViewId: 'c' });
  session.saveNow();
  expect(saved().otherWindows).toEqual([other]);
  if (awaited) session.windowIsBack(awaited);
  session.saveNow();
  expect(saved().otherWindows).toEqual([other]);
});

test('each window has a tab of its own to come back to in a Space, also after a restart', () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvan-session-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const { session, store, first, openWindow, add } = start(folder);
  const second = openWindow(2);
  for (const id of ['a', 'b', 'c']) add(id, id === 'c' ? second : first);
  for (const id of ['b', 'a', 'b', 'c']) store.noteShown(id);
  const shownIn = (window: ShellWindow) => store.lastShownIn(GLOBAL_SPACE_KEY, window)?.id;
  expect([first, second].map(shownIn)).toEqual(['b', 'c']);
  session.saveNow();
  const saved = JSON.parse(readFileSync(join(folder, 'browser-session.json'), 'utf8'));
  expect(saved).toMatchObject({ lastActivePageBySpace: { global: 2 }, shownTabs: [0, 1, 2] });
});

test('a tab stays the selected one while its window shows an error or the tasks in the place of its page', () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvan-session-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const { session, first, openWindow, add, cover } = start(folder);
  const second = openWindow(2);
  for (const id of ['a', 'b']) add(id, first);
  for (const id of ['c', 'd']) add(id, second);
  cover(first, 'workspace', 'a');
  cover(second, 'error', 'c');
  session.saveNow();
  expect(JSON.parse(readFileSync(join(folder, 'browser-session.json'), 'utf8'))).toMatchObject({
    tabs: [{ tabId: 'a', active: true }, { active: false }, { active: false }, { active: false }],
    otherWindows: [{ selectedId: 'c' }],
  });
  expect(session.returningTabOf(second)).toBe('c');
  // A new tab shows it, too.
  cover(second, 'home', 'd');
  expect(session.returningTabOf(second)).toBe('d');
  // Home is a tab of the UI's own.
  cover(second, 'home', '__orvanta_home__');
  expect(session.returningTabOf(second)).toBe('');
});

test('closed tabs can be had back after a restart, and what the person had forgotten stays so', () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvan-session-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const closed = (url: string, title: string) => ({
    closedAt: 1_000,
    snapshot: {
      url,
      title,
      spaceId: 'work',
      launchContextSpaceId: null,
      taskOwnerId: null,
      backgroundRetention: null,
      savedAppLaunch: false,
      returning: { answersForm: true },
    },
  });
  const kept = closed('https://a.example/', 'A');

  const earlier = start(folder).session;
  earlier.keepRecentlyClosed([kept, closed('javascript:0', 'Bad')]);
  earlier.checkpointBrowserSessionForShutdown();
  const later = start(folder).session;
  expect(later.recentlyClosed).toEqual([kept]);
  later.keepRecentlyClosed([]);
  later.checkpointBrowserSessionForShutdown();
  expect(start(folder).session.recentlyClosed).toEqual([]);
});

test('a page that changes its address all the time keeps no tab from being saved', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvan-session-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const { session, first, add } = start(folder);
  add('a', first);
  vi.useFakeTimers();
  for (let passed = 0; passed < 6_000; passed += 100) {
    session.scheduleBrowserSessionStateSave();
    vi.advanceTimersByTime(100);
  }
  vi.useRealTimers();
  await expect.poll(() => existsSync(join(folder, 'browser-session.json'))).toBe(true);
});

test('a disk that refuses stops nobody, and the person hears of it once', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvan-session-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const { session, notices, first, add } = start(folder);
  const file = join(folder, 'browser-session.json');
  mkdirSync(join(file, 'in-the-way'), { recursive: true });
  for (const id of ['a', 'b']) {
    add(id, first);
    await session.saveDurably();
    session.commitBrowserSessionTopology();
  }
  expect(notices).toEqual([expect.stringContaining('Your open tabs can’t be saved.')]);
  expect(() => session.saveNow()).toThrow('could not be saved');

  rmSync(file, { recursive: true });
  await session.saveDurably();
  expect(JSON.parse(readFileSync(file, 'utf8')).tabs).toHaveLength(2);
});
