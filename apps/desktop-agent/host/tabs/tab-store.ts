import { spaceOfPage, type TabBelonging } from '#shared/tabs/pages.ts';
import type { PageView, ShellWindow } from '#shell/types/index.ts';
import type { WorkspaceWindows } from '../windows/contract.ts';
import type { MinimizedTabRecord, Tab } from './tab.ts';

/** Finds tabs. Hidden pages and the spare view are among them: look at `userVisible`. */
export interface TabLookup {
  /** Of every window, in tab order. */
  all(): readonly Tab[];
  inWindow(window: ShellWindow): readonly Tab[];
  get(id: string): Tab | undefined;
  forView(view: PageView): Tab | undefined;
  /** The tab selected in the window, which may be hidden behind an overlay. */
  selectedIn(window: ShellWindow | undefined): Tab | undefined;
  windowOf(tab: { readonly id: string }): ShellWindow | undefined;
  /** Whether the record still is its tab's, with a page. */
  isLive(tab: Tab): boolean;
}

/** The one owner of which tabs there are, in which order, and of what the spaces remember. */
export interface TabStore extends TabLookup {
  /** In tab order, with the tabs whose view has just died with its window: those that a saved session must hold. */
  remembered(): readonly Tab[];
  /** Those and the waiting ones in tab order, then the minimized ones without a page: the order of every list. */
  ordered(): readonly (Tab | MinimizedTabRecord)[];
  /** The id of the tab selected in the window, which may still be waiting for its page. Else the empty text. */
  selectedIdIn(window: ShellWindow): string;
  /** At the end of the order; in the place of the tab of that id, with a page or waiting for one, if there is one. */
  add(tab: Tab, window: ShellWindow): void;
  /** Forgets a tab or a minimized record, and its selection. Closes nothing. */
  forget(id: string): void;
  /** Moves these tabs to the end, in this order. */
  moveToEnd(ids: readonly string[]): void;

  minimizedRecords(): readonly MinimizedTabRecord[];
  minimizedRecord(id: string): MinimizedTabRecord | undefined;
  /** In the place of the tab of that id, if there is one. */
  addMinimized(record: MinimizedTabRecord, window: ShellWindow): void;

  /** Shared by all windows, and saved with the session. */
  readonly spaces: {
    activeBrowserSpaceId: string | null;
    /** The ids of the tabs that were on screen, the last one at the end. */
    readonly shownTabs: Set<string>;
  };
  noteShown(id: string): void;
  /** The tab that was on screen last when the window was in that Space. */
  lastShownIn(space: string, window: ShellWindow): Tab | MinimizedTabRecord | undefined;
}

export const GLOBAL_SPACE_KEY = 'global';

export function spaceKeyOf(tab: TabBelonging): string {
  return spaceOfPage(tab) ?? GLOBAL_SPACE_KEY;
}

export function createTabStore(workspace: WorkspaceWindows): TabStore {
  const { registry } = workspace;
  const tabs = new Map<string, Tab>();
  const minimized = new Map<string, MinimizedTabRecord>();
  /** The ids of the tabs that have a page or are waiting for one. */
  const order = new Set<string>();
  const shownTabs = new Set<string>();

  const remembered = () => [...order].flatMap((id) => tabs.get(id) ?? []);
  const isLive = (tab: Tab) => tabs.get(tab.id) === tab && !tab.view.state.closed;
  const all = () => remembered().filter(isLive);

  function get(id: string): Tab | undefined {
    const tab = tabs.get(id);
    return tab && isLive(tab) ? tab : undefined;
  }

  function forget(id: string): void {
    const window = registry.windowOf(id);
    if (window && workspace.selectedPageIdOf(window) === id)
      workspace.updateContext(window, { activeBrowserViewId: null });
    tabs.delete(id);
    minimized.delete(id);
    order.delete(id);
    registry.release(id);
    shownTabs.delete(id);
  }

  return Object.freeze({
    all,
    inWindow: (window) => all().filter(({ id }) => registry.windowOf(id) === window),
    remembered,
    ordered: () => [
      ...[...order].flatMap((id) => tabs.get(id) ?? minimized.get(id) ?? []),
      ...[...minimized.values()].filter(({ waiting }) => !waiting),
    ],
    selectedIdIn: workspace.selectedPageIdOf,
    get,
    forView: (view) => all().find((tab) => tab.view === view),
    selectedIn: (window) => get(workspace.selectedPageIdOf(window)),
    windowOf: ({ id }) => workspace.hostWindowOf(id),
    isLive,
    add(tab, window) {
      minimized.delete(tab.id);
      tabs.set(tab.id, tab);
      order.add(tab.id);
      registry.assign(tab.id, window);
    },
    forget,
    moveToEnd(ids) {
      for (const id of ids) if (order.delete(id)) order.add(id);
    },
    minimizedRecords: () => [...minimized.values()],
    minimizedRecord: (id) => minimized.get(id),
    addMinimized(record, window) {
      tabs.delete(record.id);
      minimized.set(record.id, record);
      if (record.waiting) order.add(record.id);
      else order.delete(record.id);
      registry.assign(record.id, window);
    },
    spaces: { activeBrowserSpaceId: null, shownTabs },
    noteShown(id) {
      shownTabs.delete(id);
      shownTabs.add(id);
    },
    lastShownIn: (space, window) =>
      [...shownTabs]
        .flatMap((id) => get(id) ?? minimized.get(id) ?? [])
        .findLast((tab) => spaceKeyOf(tab) === space && registry.windowOf(tab.id) === window),
  } satisfies TabStore);
}
