import { expect, test, vi } from 'vitest';

import type { KeyPress, KeyRule, MenuItem, PageView, ShellWindow } from '#shell/types/index.ts';
import type { Tab } from '../../tabs/contract.ts';
import { createBrowserSurfaceCoordinator } from '../../tabs/surface-coordinator.ts';
import { createWorkspaceWindows } from '../workspace-windows.ts';
import { applicationMenu } from './application-menu.ts';
import { browserShortcuts, type ShortcutParts } from './browser-shortcuts.ts';
import { createShellCommands, type OfferedCommands } from './commands.ts';
import { createKeyRouter, matchesChord } from './key-router.ts';

/** A view that applies its rules as a page does. */
function fakeView(window: object) {
  let rules: readonly KeyRule[] = [];
  const listeners = new Map<string, (press: KeyPress) => void>();
  const view = {
    window,
    state: { visible: true },
    on: listeners.set.bind(listeners),
    setKeyRules: async (next: readonly KeyRule[]) => {
      rules = next;
    },
  };
  /** Such as `control+shift+t`. Answers who gets the key first. */
  function press(keys: string, isAutoRepeat = false, isOutdated = false) {
    const names = keys.split('+');
    const has = (name: string) => names.includes(name);
    const stroke = {
      key: names.at(-1)!,
      code: '',
      control: has('control'),
      meta: has('meta'),
      alt: has('alt'),
      shift: has('shift'),
    };
    const take = rules.find((rule) => matchesChord(rule, stroke))?.take;
    const taken = take !== undefined;
    listeners.get('key')?.({ ...stroke, type: 'keyDown', isAutoRepeat, taken, isOutdated });
    return take === 'before-page' ? 'host' : 'page';
  }
  return { view: view as unknown as PageView, press };
}

/** Two windows. The keys are pressed in a tab of the one that isn't current. */
function open(
  platform: NodeJS.Platform,
  { draggedOut = false, inCard = false, hasTab = true, offered = {} as Partial<OfferedCommands> } = {},
) {
  const done: unknown[][] = [];
  const note =
    (name: string) =>
    async (_subject?: unknown, ...args: unknown[]) =>
      done.push([name, ...args]);
  const workspace = createWorkspaceWindows();
  const [first, window] = [1, 2].map(
    (id) => ({ id, state: {}, close: note('close window') }) as unknown as ShellWindow,
  );
  for (const one of [first!, window!]) workspace.registry.register(one);
  workspace.activateWorkspaceWindow(first);
  const { view, press } = fakeView(window!);
  const tab = { view, userVisible: true } as Tab;
  const clock = { now: 0 };
  const frontend = { isNavigationReady: () => true };
  const events = {
    pushToWindow: (to: ShellWindow, ...message: unknown[]) =>
      done.push(to === window ? message : ['elsewhere']),
  };
  const tabs = {
    browserPageZoom: note('zoom'),
    reloadBrowserPage: note('reload'),
    navigateBrowserPage: note('navigate'),
  } as never as ShortcutParts['tabs'];
  const commands = createShellCommands({
    platform,
    workspace,
    focusedWindow: () => undefined,
    tabs: () => tabs as never,
    events,
    frontend,
    now: () => clock.now,
  });
  const common = { platform, commands, offered, workspace, selectedIn: () => (hasTab ? tab : undefined) };
  const shortcuts = browserShortcuts({ ...common, tabs, events, isDraggedOutWindow: () => draggedOut });
  const router = createKeyRouter({
    ...common,
    tabOf: () => (inCard ? undefined : tab),
    browserShortcuts: () => shortcuts,
    altTapped() {},
  });
  router.watchKeys(view);
  const menu = applicationMenu({
    ...common,
    productName: 'Orvanta',
    isSourceDesktop: false,
    typedIn: router.typedIn,
    quit() {},
  });
  return { done, press, clock, frontend, tab, router, menu };
}

const strip = (command: object) => ['orvan-browser:tab-command', command];

test.each([
  ['control+n', ['orvan-task:new']],
  ['meta+shift+P', ['orvan-task:new-private']],
  ['control+shift+T', strip({ action: 'reopen' })],
  ['control+shift+Tab', strip({ action: 'cycle', offset: -1 })],
  ['control+1', strip({ action: 'select-index', index: 0, last: false })],
  ['meta+9', strip({ action: 'select-index', index: 8, last: true })],
  ['control+shift+PageDown', strip({ action: 'reorder', offset: 1 })],
  ['control+shift+A', strip({ action: 'search' })],
  ['control+=', ['zoom', 'in']],
  ['F5', ['reload', 'normal']],
  ['control+F5', ['reload', 'hard']],
  ['alt+ArrowLeft', ['navigate', 'back']],
  ['meta+]', ['navigate', 'forward']],
])('%s acts on the window that it is pressed in, unseen by the page', (keys, action) => {
  const { done, press } = open('linux');
  expect([press(keys), done]).toEqual(['host', [action]]);
});

test.each([
  ['a tab', true],
  ['the window’s own page', false],
])(
  'a card over %s lets the keys through that lead to another tab or enlarge this one, and no others',
  (_, hasTab) => {
    const { done, press } = open('linux', { inCard: true, hasTab });
    const keys = ['control+Tab', 'control+l', 'control+=', 'control+r', 'alt+ArrowLeft'];
    expect(keys.map((one) => press(one))).toEqual(['host', 'host', 'host', 'page', 'page']);
    const zoomed = hasTab ? ['zoom', 'in'] : strip({ action: 'zoom', zoom: 'in' });
    expect(done).toEqual([strip({ action: 'cycle', offset: 1 }), zoomed]);
  },
);

test.each([
  ['control+h', 'History'],
  ['control+j', 'Downloads'],
])('%s opens %s where the page has no use of its own for it', (keys, title) => {
  const { done, press } = open('linux');
  expect([press(keys), done]).toMatchObject(['page', [['orvan-browser:open-internal-document', { title }]]]);
});

test('a page that saves what is written in it has the key before the browser saves the page', () => {
  const savePage = vi.fn();
  const { press, menu } = open('linux', { offered: { savePage } });
  expect(press('control+s')).toBe('page');
  expect(savePage).toHaveBeenCalledOnce();
  // An accelerator of the menu's own would come before any page.
  const file = menu.find(({ label }) => label === 'File');
  expect(file?.items).toContainEqual(
    expect.objectContaining({ label: 'Save Page As…', acceleratorIsHint: true }),
  );
});

test.each(['control+alt+t', 'meta+h', 'control+a', 'control+shift+1', 'control+s', 'alt+F5'])(
  '%s is the page’s',
  (keys) => {
    const { done, press } = open('linux');
    expect([press(keys), done]).toEqual(['page', []]);
  },
);

test.each([
  ['darwin', 'meta+w', false, 'page', [['close window']]],
  ['darwin', 'meta+w', true, 'host', [strip({ action: 'close' })]],
  ['darwin', 'control+w', true, 'page', []],
  ['win32', 'control+w', false, 'page', [strip({ action: 'close' })]],
  ['win32', 'control+w', true, 'host', [strip({ action: 'close' })]],
  ['linux', 'meta+w', true, 'page', []],
] as const)(
  'on %s a held %s closes one thing at most (dragged out: %s)',
  (platform, keys, draggedOut, first, actions) => {
    const { done, press } = open(platform, { draggedOut });
    expect(press(keys)).toBe(first);
    press(keys, true);
    expect(done).toEqual(actions);
  },
);

test('each kind of new task is accepted once in a quarter of a second', () => {
  const { done, press, clock } = open('linux');
  for (clock.now of [0, 100, 300]) press('control+n');
  press('control+shift+p');
  expect(done.flat()).toEqual(['orvan-task:new', 'orvan-task:new', 'orvan-task:new-private']);
});

test('a new task that is asked for while its window opens waits until the page can hear of it', async () => {
  const { done, press, frontend } = open('linux');
  frontend.isNavigationReady = () => false;
  press('control+n');
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(done).toEqual([]);
  frontend.isNavigationReady = () => true;
  await expect.poll(() => done).toEqual([['orvan-task:new']]);
});

test('closed tabs come back as often as the key is pressed, and only one for a key that is held', () => {
  const { done, press } = open('linux');
  press('control+shift+t');
  press('control+shift+t');
  press('control+shift+t', true);
  expect(done).toEqual([strip({ action: 'reopen' }), strip({ action: 'reopen' })]);
});

test('Escape goes to the page too, until a shortcut of another area wants it', () => {
  const { done, press, router } = open('linux');
  const find = { isOpen: false, close: vi.fn() };
  router.addShortcut({
    chords: [{ key: 'Escape' }],
    take: () => (find.isOpen ? 'before-page' : undefined),
    run: find.close,
  });
  expect(press('Escape')).toBe('page');

  find.isOpen = true;
  router.refreshKeys();
  expect(press('Escape')).toBe('host');
  expect(find.close).toHaveBeenCalledOnce();
  expect(done).toEqual([['orvan-browser:exit-fullscreen']]);
});

test('keys that an agent presses in a hidden page command nothing', () => {
  const { done, press, tab } = open('linux');
  tab.userVisible = false;
  press('control+n');
  expect(done).toEqual([]);
});

test('a key that a page tells of when the keyboard has left it closes the card that it is for, and no other tab', () => {
  const { done, press, router } = open('linux', { inCard: true });
  const run = () => done.push(['close card']);
  router.addShortcut({ chords: [{ key: 'Escape' }], isForCard: true, take: () => 'after-page', run });
  router.refreshKeys();
  for (const keys of ['control+w', 'Escape']) press(keys, false, true);
  expect(done).toEqual([['close card']]);
});

test('a command has its menu item and its key only once an area offers it', () => {
  const flat = (items: readonly MenuItem[]): MenuItem[] =>
    items.flatMap((item) => (item.kind === 'submenu' ? [item, ...flat(item.items)] : [item]));
  const outline = (items: readonly MenuItem[]) =>
    flat(items)
      .map((item) => ('label' in item ? item.label : '-'))
      .join();
  expect(outline(open('win32').menu)).toContain('Reopen Closed Tab,-,Quit,Edit');
  expect(outline(open('win32').menu)).not.toMatch(/Find|Help|Developer|Sidebar/);

  const print = vi.fn();
  const { menu, press, tab } = open('darwin', { offered: { print } });
  expect(outline(menu)).toContain('Reopen Closed Tab,-,Print…,-,Close Window,Edit');
  const item = flat(menu).find((one) => 'label' in one && one.label === 'Print…');
  if (item?.kind === 'command') item.choose?.(tab.view.window);
  press('meta+p');
  expect(print.mock.calls.map(([printed]) => printed)).toEqual([tab, tab]);
});

/** A window with one tab. `given` says whether the tab has got the keyboard, each time that it could have. */
function withTab(
  window: { readonly state: object; readonly page: object },
  frontend = { isNavigationReady: () => true },
) {
  const given: boolean[] = [];
  const surface = createBrowserSurfaceCoordinator({
    attachNative: (_page, _bounds, { focus }) => void given.push(focus),
    detachNative() {},
    resizeNative: () => true,
    describeNative: () => null,
    onChange() {},
  });
  const view = { state: { visible: true, focused: true }, receiveTyping: vi.fn(async () => true) };
  const { requestAddressBox } = createShellCommands({
    platform: 'linux',
    workspace: { current: window as ShellWindow, activateWorkspaceWindow: () => true },
    focusedWindow: () => window as ShellWindow,
    tabs: () => ({
      getBrowserSurfaceCoordinator: () => surface,
      selectedIn: () => ({ view }) as never,
      returnToTab: async () => void given.push(true),
    }),
    events: { pushToWindow() {} },
    frontend,
  });
  const showTab = async () => surface.commit({ token: surface.begin({ tabId: 'a' }).token, pageId: 'a' });
  return { given, view, requestAddressBox, showTab };
}

test('whoever has entered an address right after the key for the address box goes on in its page', async () => {
  const page = { state: { focused: true }, receiveTyping: () => showTab() };
  const { given, requestAddressBox, showTab } = withTab({ state: {}, page });
  await requestAddressBox();
  expect(given).toEqual([false, true]);
});

test('what is typed for the address box while the window’s page is away goes into no form of the tab', async () => {
  const frontend = { isNavigationReady: () => false };
  const page = { state: { focused: false }, receiveTyping: vi.fn(async () => true) };
  const { given, view, requestAddressBox, showTab } = withTab({ state: {}, page }, frontend);
  const isThere = requestAddressBox();
  expect(view.receiveTyping).toHaveBeenCalledWith(undefined, expect.any(Promise));
  await showTab();
  expect(page.receiveTyping).not.toHaveBeenCalled();
  frontend.isNavigationReady = () => true;
  await isThere;
  expect(page.receiveTyping).toHaveBeenCalledOnce();
  expect(given).toEqual([false]);
});
