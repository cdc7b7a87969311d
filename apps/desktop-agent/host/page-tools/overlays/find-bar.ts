// Find in page: one bar, which floats over the tab or the task that it searches.
import { setTimeout as sleep } from 'node:timers/promises';
import { membersOf, textOf, type Unread } from '#shared/checks.ts';
import type { Bounds, Off, PageView, ShellWindow } from '#shell/types/index.ts';
import type { AuthorizedIpcRegistrar } from '../../bridge/authorized-ipc.ts';
import { createSurfaceIpc } from '../../bridge/surface-ipc.ts';
import type { Tab, Tabs } from '../../tabs/contract.ts';
import { type AppWindows, untilKeyboardLeaves } from '../../windows/contract.ts';
import { iconButton } from '../tool-pages.ts';
import { type FindBarChannel, type FindRequest, runFindBar } from './find-bar.in-page.ts';
import { createOverlayViews, type OverlayParts } from './overlay-views.ts';

const LONGEST_QUERY = 1_000;
const BAR = Object.freeze({ width: 380, height: 60, inset: 12 });

const PAGE = {
  title: 'Find in page',
  style: `
form { display: flex; align-items: center; gap: var(--space-1); height: 48px; margin: 4px 6px 8px;
  padding: 0 var(--space-2) 0 var(--space-4); border: 1px solid var(--border-strong); border-radius: var(--radius-large);
  background: var(--surface-raised); box-shadow: var(--shadow-raised); }
input { flex: 1; min-width: 0; padding: 0; border: 0; background: none; outline: 0 !important; }
input[aria-invalid="true"], input[aria-invalid="true"] + output { color: var(--danger); }
output { margin-inline: var(--space-2); color: var(--text-muted); font-variant-numeric: tabular-nums; white-space: nowrap; }`,
  body: `<form role="search" aria-label="Find in page">
<input placeholder="Find in page" aria-label="Find in page" spellcheck="false" autocomplete="off"><output>0/0</output>
${iconButton('previous', 'up', 'Previous match', 'Previous match (Shift+Enter)')}
${iconButton('next', 'down', 'Next match', 'Next match (Enter)')}
${iconButton('close', 'close', 'Close find in page', 'Close find in page (Escape)')}</form>`,
  script: runFindBar,
  data: null,
};

const LOOK_AGAIN_MS = 250;
const CONVERSATION = '#messages';

/** A tab, or the window's own page with the task that stands in it. */
type FindPlace = Pick<Tab, 'view' | 'htmlFullscreenWindow'> & { task?: Bounds };

/** Joins tabs and windows, and gives the function that opens the bar for a tab, or for a window's task. */
export function connectFindBar(
  parts: OverlayParts & {
    readonly ipc: AuthorizedIpcRegistrar;
    readonly tabs: Pick<Tabs, 'listen'>;
    readonly windows: Pick<AppWindows, 'listen' | 'addShortcut'>;
  },
): (place: Tab | ShellWindow) => Promise<void> {
  const bars = createOverlayViews(parts, PAGE);
  let findTab: FindPlace | undefined;
  let bar: PageView | undefined;
  let lastQuery = '';
  /** Whether the bar was asked for in full screen, which is ending for it; otherwise that hides it. */
  let endsFullscreen = false;
  /** Set while whoever has asked for it was writing beside the page, and goes on there. */
  let writesBeside: { readonly end: Off } | undefined;

  async function showBrowserFindOverlay(place: Tab | ShellWindow): Promise<void> {
    const tab: FindPlace | undefined = 'page' in place ? await taskIn(place) : place;
    if (!tab?.view.state.visible) return;
    if (findTab !== tab) {
      close();
      findTab = tab;
      if (tab.task) void followTask(tab);
    }
    const { window } = tab.view;
    const [view, isBeside] = await Promise.all([
      bars.in(window),
      window.page.state.focused && window.page.call(isWritingBeside, []).catch(() => false),
    ]);
    if (findTab !== tab) return;
    bar = view;
    endsFullscreen = tab.htmlFullscreenWindow !== null;
    if (isBeside && !tab.task) rememberWriter(tab);
    layOut(tab);
    view.send('orvan-browser-find:state' satisfies FindBarChannel, lastQuery);
    await view.raise();
    await view.receiveTyping();
    // Closed before it had the keyboard, it would keep that where nobody sees it.
    if (bar !== view && view.state.focused)
      await (isBeside || !tab.view.state.visible ? window.page : tab.view).focus();
  }

  function rememberWriter({ view }: FindPlace): void {
    forgetWriter();
    writesBeside = { end: view.on('focus', forgetWriter) };
  }

  /**
   * The task on screen, as a place to search in. Asked for again, it is the one that has the bar: closing that would
   * give the keyboard to the page for a moment.
   */
  async function taskIn({ page }: ShellWindow): Promise<FindPlace | undefined> {
    if (findTab?.view === page) return findTab;
    const task = await page.call(placeOf, [CONVERSATION]).catch(() => null);
    if (findTab?.view === page) return findTab;
    return task ? { view: page, htmlFullscreenWindow: null, task } : undefined;
  }

  /**
   * Keeps the bar at a task until that is gone. The window's page doesn't tell when it shows something else or has
   * another size.
   */
  async function followTask(place: FindPlace): Promise<void> {
    while (findTab === place) {
      await sleep(LOOK_AGAIN_MS);
      const task = await place.view.call(placeOf, [CONVERSATION]).catch(() => null);
      if (findTab !== place) return;
      if (!task) return close();
      place.task = task;
      layOut(place);
    }
  }

  function forgetWriter(): void {
    writesBeside?.end();
    writesBeside = undefined;
  }

  function layOut(tab: FindPlace): void {
    if (tab !== findTab || !bar) return;
    endsFullscreen &&= tab.htmlFullscreenWindow !== null;
    bar.setBounds(barBounds(tab.task ?? tab.view.state.bounds)).catch(() => {});
    bar.setVisible(endsFullscreen || !tab.htmlFullscreenWindow).catch(() => {});
  }

  async function close({ restorePageFocus = false } = {}): Promise<void> {
    const page = findTab?.view;
    const closing = bar;
    const toPage = restorePageFocus && !writesBeside;
    forgetWriter();
    findTab = undefined;
    bar = undefined;
    // Keys would go on to a bar that nobody sees.
    const keyboard = toPage ? page?.receiveTyping() : closing?.state.focused && closing.window.page.focus();
    await Promise.allSettled([
      page?.stopFind(),
      closing && hide(closing, Promise.resolve(keyboard)),
      keyboard,
    ]);
  }

  async function hide(closing: PageView, handOver: Promise<unknown>): Promise<void> {
    await untilKeyboardLeaves(closing, handOver);
    if (bar !== closing) await closing.setVisible(false);
  }

  const ipc = createSurfaceIpc<FindBarChannel>(parts.ipc, ({ view }) => bars.has(view));
  ipc.handle('orvan-browser-find:search', (_, options) => {
    const { query, forward, findNext } = membersOf(options as Unread<FindRequest>);
    lastQuery = textOf(query).slice(0, LONGEST_QUERY);
    return (
      findTab?.view.find(lastQuery, {
        forward: forward !== false,
        next: findNext === true,
        within: findTab.task && CONVERSATION,
      }) ?? null
    );
  });
  ipc.on('orvan-browser-find:close', () => close({ restorePageFocus: true }));

  parts.tabs.listen({
    showing: (tab) => tab !== findTab && tab.view.window === findTab?.view.window && close(),
    shown: layOut,
    resized: layOut,
    hidden: (window) => window === findTab?.view.window && !findTab.task && close(),
    removed: (tab) => tab === findTab && close(),
  });
  parts.windows.listen({ focused: (window) => window !== findTab?.view.window && close() });
  parts.windows.addShortcut({
    chords: [{ key: 'Escape' }],
    leadsAway: true,
    take({ view }) {
      if (bars.has(view)) return 'before-page';
      return view === findTab?.view && !findTab.htmlFullscreenWindow ? 'with-page' : undefined;
    },
    run: () => close({ restorePageFocus: true }),
  });
  return showBrowserFindOverlay;
}

/** Runs in the window's page. Where this scrolls; null when it isn't shown. */
function placeOf(selector: string): Bounds | null {
  let place = document.querySelector(selector);
  if (!place?.checkVisibility()) return null;
  while (place.parentElement && getComputedStyle(place).overflowY === 'visible') place = place.parentElement;
  const { x, y, width, height } = place.getBoundingClientRect();
  return { x, y, width, height };
}

/** Runs in the window's page. Whoever was in the address box means the page below it. */
function isWritingBeside(): boolean {
  return document.activeElement?.matches(':read-write:not(#browser-address)') === true;
}

/** The place of the bar: in the page's upper right corner, clear of its scroll bar. */
function barBounds(page: Bounds): Bounds {
  const width = Math.min(BAR.width, page.width);
  return {
    x: Math.max(page.x, page.x + page.width - width - BAR.inset),
    y: page.y + 4,
    width,
    height: BAR.height,
  };
}
