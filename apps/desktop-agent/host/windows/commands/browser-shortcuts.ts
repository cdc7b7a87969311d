import type { ZoomAction } from '#shared/tabs/requests.ts';
import type { TabCommand } from '#shared/windows/contract.ts';
import type { KeyPress, ShellWindow } from '#shell/types/index.ts';
import type { HostEvents } from '../../bridge/host-events.ts';
import type { Tab, Tabs } from '../../tabs/contract.ts';
import {
  cancelPendingPresentation,
  DOWNLOADS,
  HISTORY,
  type OfferedCommands,
  type ShellCommands,
} from './commands.ts';
import { intoField, typeInto, typeIntoChosenTab, typeIntoDocument } from './into-field.ts';
import { type Chord, type KeyOrigin, platformModifier, primary, type Shortcut } from './key-router.ts';
import { leaveFullscreen } from './leave-fullscreen.in-page.ts';

const SHIFT = { shift: true };
const NO_SHIFT = { shift: false };
const ESCAPE = [{ key: 'Escape' }];

export interface ShortcutParts {
  readonly platform: NodeJS.Platform;
  readonly commands: ShellCommands;
  readonly offered: Partial<OfferedCommands>;
  readonly tabs: Pick<
    Tabs,
    | 'get'
    | 'selectedIn'
    | 'getBrowserSurfaceCoordinator'
    | 'awaitsDocument'
    | 'focusTab'
    | 'browserPageZoom'
    | 'reloadBrowserPage'
    | 'navigateBrowserPage'
  >;
  readonly events: Pick<HostEvents, 'pushToWindow'>;
  readonly isDraggedOutWindow: (window: ShellWindow) => boolean;
}

const hasNoTabs = ({ place, view, window, tab }: KeyOrigin) =>
  place === 'other' && view === window.page && !tab;
/**
 * Whether a key was pressed in a card over a tab or over the window's own page, such as that of AI Write.
 * There the keys that lead to another tab or address still work.
 */
const isInCard = (origin: KeyOrigin) => origin.place === 'other' && !hasNoTabs(origin);

/** The keys of the browser. The first that fits a press gets it. */
export function browserShortcuts(parts: ShortcutParts): readonly Shortcut[] {
  return [...windowShortcuts(parts), ...pageShortcuts(parts), ...tabStripShortcuts(parts)];
}

function windowShortcuts({ platform, commands, offered, tabs, events }: ShortcutParts): Shortcut[] {
  const everywhere = (chords: Chord[], request: (from: ShellWindow) => unknown): Shortcut => ({
    chords,
    take: () => 'before-page',
    run: ({ window }) => request(window),
  });
  /**
   * A key that opens a list to search in: what is typed next is searched for there. Editors have a use of
   * their own for these keys, such as to replace text.
   */
  const library = (key: string, url: string, request: (from: ShellWindow) => void): Shortcut => ({
    chords: [{ key, control: true, alt: false }],
    take: ({ place }) => (place === 'tab' ? 'after-page' : 'before-page'),
    leadsAway: true,
    run({ window }) {
      request(window);
      return typeIntoDocument(window, url, tabs);
    },
  });
  /**
   * A key for typing an address. The shell page opens its address entry itself, for typed keys and for those
   * replayed from elsewhere.
   */
  const addressEntry = (chords: Chord[], request: (from: ShellWindow) => unknown): Shortcut => ({
    chords,
    take: ({ place }) => (place === 'shell' ? 'with-page' : 'before-page'),
    leadsAway: true,
    run: ({ place, window }) =>
      place === 'shell' ? cancelPendingPresentation(tabs, window) : request(window),
  });
  /** A key that begins a task, which is what is typed next. */
  const newTask = (chords: Chord[], request: (from: ShellWindow) => Promise<void>): Shortcut => ({
    chords,
    take: () => 'before-page',
    leadsAway: true,
    run: ({ window }) => typeInto(window, '#start-command', request(window)),
  });
  const { toggleSidebar } = offered;

  const shortcuts: (Shortcut | undefined)[] = [
    addressEntry(primary('t', NO_SHIFT), commands.requestNewBrowserTab),
    addressEntry(primary('n', SHIFT), commands.requestNewIncognitoBrowserTab),
    // The way out of a page for the keyboard. Editors have a use of their own for the key. The product's documents have none,
    // and one that is still loading would take what is typed next.
    {
      chords: [{ ...platformModifier(platform), key: 'l', shift: false }],
      take(origin) {
        if (origin.place === 'tab') return origin.tab?.internalDocument ? 'before-page' : 'after-page';
        return isInCard(origin) ? 'before-page' : undefined;
      },
      leadsAway: true,
      run: ({ window }) => commands.requestAddressBox(window),
    },
    newTask(primary('n', NO_SHIFT), commands.requestNewTask),
    newTask(primary('p', SHIFT), commands.requestNewPrivateTask),
    {
      ...everywhere(primary('t', SHIFT), commands.requestReopenBrowserTab),
      // Each press brings back one, however fast. A held key would bring back all.
      run: ({ window }, { isAutoRepeat }) => isAutoRepeat || commands.requestReopenBrowserTab(window),
    },
    library('h', HISTORY.url, commands.requestBrowserHistory),
    library('j', DOWNLOADS.url, commands.requestBrowserDownloads),
    {
      chords: ESCAPE,
      take: ({ place, tab }) => (place !== 'other' && tab?.htmlFullscreenWindow ? 'before-page' : undefined),
      run: ({ tab }) => tab?.view.call(leaveFullscreen, []),
    },
    {
      chords: ESCAPE,
      take: ({ place }) => (place === 'tab' ? 'with-page' : undefined),
      run({ window, tab }) {
        events.pushToWindow(window, 'orvan-browser:exit-fullscreen');
        // A document that is there may have a use of its own for the key while its pictures are still coming.
        if (tab && tabs.awaitsDocument(tab)) return tab.view.stop();
      },
    },
    // By its place: with Shift the key has another name on every keyboard.
    toggleSidebar && {
      chords: [{ ...platformModifier(platform), shift: true, code: 'Backslash' }],
      take: () => 'after-page',
      run: ({ window }) => toggleSidebar(window),
    },
  ];
  return shortcuts.filter((shortcut) => shortcut !== undefined);
}

function pageShortcuts({ platform, commands, tabs, offered }: ShortcutParts): Shortcut[] {
  const afterPage: Shortcut['take'] = ({ place }) => (place === 'shell' ? 'before-page' : 'after-page');
  function onTab(
    chords: Chord[],
    command: ((tab: Tab, press: KeyPress) => unknown) | undefined,
    habits: Partial<Shortcut> = {},
  ): Shortcut[] {
    if (!command) return [];
    return [{ chords, ...habits, run: ({ tab }, press) => tab && command(tab, press) }];
  }
  function failedTab(window: ShellWindow): Tab | undefined {
    const { documentKind, committedTabId } = tabs.getBrowserSurfaceCoordinator(window).presentation;
    return documentKind === 'error' ? tabs.get(committedTabId) : undefined;
  }
  /**
   * Commands that also lead away from an error card. It stands in the place of its tab's page, so no tab is selected
   * then.
   */
  function onFailedTab(chords: Chord[], command: (tab: Tab, press: KeyPress) => unknown): Shortcut[] {
    function run({ tab, window }: KeyOrigin, press: KeyPress): unknown {
      const shown = tab ?? failedTab(window);
      return shown && command(shown, press);
    }
    return [{ chords, run }];
  }
  /**
   * Keys that enlarge the page or make it smaller. A tab may be hidden behind what the window's own page
   * draws, as a new one is behind Home. From the find bar, too, the words that it has found can be enlarged.
   */
  const zoom = (chords: Chord[], action: ZoomAction): Shortcut[] => [
    {
      chords,
      take: (origin) => (hasNoTabs(origin) ? undefined : 'before-page'),
      run: ({ tab, window }) =>
        tab?.view.state.visible
          ? tabs.browserPageZoom(tab, action)
          : commands.sendTabCommand({ action: 'zoom', zoom: action }, window),
    },
  ];
  const developerTools: Chord =
    platform === 'darwin'
      ? { code: 'KeyI', meta: true, alt: true, control: false, shift: false }
      : { key: 'i', control: true, shift: true, alt: false, meta: false };

  return [
    // Editors and document viewers bring a search of their own.
    offered.find && {
      chords: primary('f', NO_SHIFT),
      take: afterPage,
      leadsAway: true,
      run: ({ tab, window }: KeyOrigin) => offered.find?.(tab ?? window),
    },
    zoom([...primary('+'), ...primary('=')], 'in'),
    zoom(primary('-'), 'out'),
    zoom(primary('0'), 'reset'),
    // They save what is written in them, too. What is typed next is the name of the file.
    onTab(primary('s', NO_SHIFT), offered.savePage, { take: afterPage, leadsAway: true }),
    onTab(primary('p', NO_SHIFT), offered.print),
    onFailedTab([...primary('r'), { key: 'F5', alt: false }], (tab, { shift, control, key }) =>
      tabs.reloadBrowserPage(tab, shift || (control && key === 'F5') ? 'hard' : 'normal'),
    ),
    onFailedTab([{ key: 'ArrowLeft', alt: true }, ...primary('[')], (tab) =>
      tabs.navigateBrowserPage(tab, 'back'),
    ),
    onFailedTab([{ key: 'ArrowRight', alt: true }, ...primary(']')], (tab) =>
      tabs.navigateBrowserPage(tab, 'forward'),
    ),
    onTab([developerTools], offered.openDeveloperTools, { take: () => 'after-page' }),
  ].flatMap((shortcuts) => shortcuts ?? []);
}

function tabStripShortcuts({ platform, commands, tabs, isDraggedOutWindow }: ShortcutParts): Shortcut[] {
  const send = (chords: Chord[], command: TabCommand): Shortcut => ({
    chords,
    take: (origin) => (hasNoTabs(origin) ? undefined : 'before-page'),
    run: ({ window }) => commands.sendTabCommand(command, window),
  });

  /** A key that selects another tab, for which what is typed next is meant. */
  const choose = (chords: Chord[], command: TabCommand): Shortcut => ({
    ...send(chords, command),
    leadsAway: true,
    repeats: true,
    run({ window }) {
      commands.sendTabCommand(command, window);
      return typeIntoChosenTab(window, tabs);
    },
  });

  function routeCloseTabShortcut(origin: KeyOrigin, { isAutoRepeat }: KeyPress): unknown {
    const { window } = origin;
    // A held key would go on to close whatever comes to the front.
    if (isAutoRepeat) return;
    if (hasNoTabs(origin) || (platform === 'darwin' && !isDraggedOutWindow(window))) return window.close();
    commands.sendTabCommand({ action: 'close' }, window);
    return typeIntoChosenTab(window, tabs);
  }

  return [
    {
      chords: [{ ...platformModifier(platform), key: 'w', shift: false }],
      take: ({ window }) => (isDraggedOutWindow(window) ? 'before-page' : 'after-page'),
      // What is typed next is meant for the tab that takes its place.
      leadsAway: true,
      repeats: true,
      run: routeCloseTabShortcut,
    },
    ...intoField('input[aria-label="Search tabs"]', send(primary('a', SHIFT), { action: 'search' })),
    choose([{ key: 'Tab', control: true, alt: false, shift: false }], { action: 'cycle', offset: 1 }),
    choose([{ key: 'Tab', control: true, alt: false, shift: true }], { action: 'cycle', offset: -1 }),
    ...Array.from({ length: 9 }, (_, index) =>
      choose(primary(String(index + 1), NO_SHIFT), { action: 'select-index', index, last: index === 8 }),
    ),
    send(primary('PageUp', SHIFT), { action: 'reorder', offset: -1 }),
    send(primary('PageDown', SHIFT), { action: 'reorder', offset: 1 }),
  ];
}
