// Where tabs belong: their order, their spaces, the tasks that own them, their windows.
import type { LinkDisposition } from '#shared/tabs/pages.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import type { WorkspaceWindows } from '../windows/contract.ts';
import type { PageList } from './page-list.ts';
import type { LeftPages } from './session/left-pages.ts';
import type { TabSession } from './session/tab-session.ts';
import { isMinimized, spaceIdFrom, type Tab, taskOwnerIdFrom } from './tab.ts';
import { GLOBAL_SPACE_KEY, type TabStore } from './tab-store.ts';

export interface TabArranging {
  /** False, changing nothing, unless the ids are exactly those of the window's list. */
  reorderOpenBrowserPages(window: ShellWindow, pageIds: readonly string[]): boolean;
  placeLinkedBrowserPageAfterSource(sourceId: string, linkedId: string, disposition: LinkDisposition): void;
  /** Takes the task from any other tab; the empty text or null clears the owner. False when there is no such tab. */
  assignBrowserViewTaskOwner(pageId: string, taskOwnerId: string | null | undefined): boolean;
  /** `pageId` is the tab last shown in that space, if it can be shown again. */
  setActiveSpace(
    window: ShellWindow,
    spaceId: string | null,
  ): {
    readonly activeSpaceId: string | null;
    readonly pageId: string | null;
  };
  /** False for a private tab, a hidden page or an unknown id. */
  setPageSpace(pageId: string, spaceId: string | null): boolean;
  /** The page loads again there, hidden, with what was filled in; what stood in its editors is lost. Nothing is selected in its place. */
  moveToWindow(tab: Tab, window: ShellWindow): Promise<void>;
  /** In their order, those without a page too: they get it there. `move` takes each of the others along. Never fails. */
  moveAllToWindow(from: ShellWindow, to: ShellWindow, move: (tab: Tab) => Promise<void>): Promise<void>;
}

export function createTabArranging(parts: {
  readonly store: TabStore;
  readonly workspace: Pick<WorkspaceWindows, 'registry' | 'updateContext'>;
  readonly pageList: PageList;
  readonly session: Pick<TabSession, 'commitBrowserSessionTopology'>;
  readonly leftPages: Pick<LeftPages, 'losesPage'>;
}): TabArranging {
  const { store, workspace, pageList, session } = parts;
  const { spaces } = store;

  const recordOf = (id: string) => store.get(id) ?? store.minimizedRecord(id);

  function saveAndPublish(): void {
    session.commitBrowserSessionTopology();
    pageList.emitOpenBrowserPages();
  }

  return Object.freeze({
    reorderOpenBrowserPages(window, pageIds) {
      const wanted = new Set(pageIds.filter(Boolean));
      const listed = pageList.listOpenBrowserPages(window);
      if (listed.length !== wanted.size || !listed.every(({ id }) => wanted.has(id))) return false;
      store.moveToEnd([...wanted]);
      saveAndPublish();
      return true;
    },

    placeLinkedBrowserPageAfterSource(sourceId, linkedId, disposition) {
      if (sourceId === linkedId || !store.get(sourceId)) return;
      const orderedIds = store.ordered().flatMap(({ id }) => (id === linkedId ? [] : [id]));
      const openerIdFor = (id: string) => store.get(id)?.openerId;
      const index = linkedPageInsertionIndex({ orderedIds, sourceId, disposition, openerIdFor });
      store.moveToEnd([linkedId, ...orderedIds.slice(index)]);
    },

    assignBrowserViewTaskOwner(pageId, value) {
      const tab = recordOf(pageId);
      if (!tab) return false;
      const owner = taskOwnerIdFrom(value);
      const losers = [...store.all(), ...store.minimizedRecords()].filter(
        (other) => other !== tab && owner !== null && other.taskOwnerId === owner,
      );
      if (losers.length === 0 && tab.taskOwnerId === owner) return true;
      for (const loser of losers) loser.taskOwnerId = null;
      tab.taskOwnerId = owner;
      saveAndPublish();
      return true;
    },

    setActiveSpace(window, spaceId) {
      spaces.activeBrowserSpaceId = spaceIdFrom(spaceId);
      workspace.updateContext(window, { activeSpaceId: spaces.activeBrowserSpaceId });
      session.commitBrowserSessionTopology();
      const last = store.lastShownIn(spaces.activeBrowserSpaceId ?? GLOBAL_SPACE_KEY, window);
      const pageId = last && !isMinimized(last) ? last.id : null;
      return { activeSpaceId: spaces.activeBrowserSpaceId, pageId };
    },

    setPageSpace(pageId, spaceId) {
      const tab = recordOf(pageId);
      if (!tab || tab.incognito || ('userVisible' in tab && !tab.userVisible)) return false;
      if (tab.spaceId !== spaceIdFrom(spaceId)) {
        tab.spaceId = spaceIdFrom(spaceId);
        // It stands last in the strip there, also after the next start.
        store.moveToEnd([pageId]);
      }
      tab.launchContextSpaceId = tab.spaceId;
      store.noteShown(pageId);
      saveAndPublish();
      return true;
    },

    async moveToWindow(tab, window) {
      const from = tab.view.window;
      if (from === window) return;
      if (store.selectedIn(from) === tab) workspace.updateContext(from, { activeBrowserViewId: null });
      tab.attached = false;
      // The view is blank on its way, and the tab must keep its address in the lists and the saved session.
      tab.pendingUrl ||= tab.discardedPage || tab.displayUrl ? '' : tab.currentUrl;
      parts.leftPages.losesPage(tab);
      workspace.registry.assign(tab.id, window);
      store.moveToEnd([tab.id]);
      try {
        await tab.view.moveTo(window);
      } finally {
        saveAndPublish();
      }
    },

    async moveAllToWindow(from, to, move) {
      const { registry } = workspace;
      const moves = store.ordered().map((one) => {
        if (registry.windowOf(one.id) !== from) return undefined;
        if ('view' in one) return one.userVisible ? move(one) : undefined;
        registry.assign(one.id, to);
        store.moveToEnd([one.id]);
        return undefined;
      });
      saveAndPublish();
      await Promise.allSettled(moves);
    },
  } satisfies TabArranging);
}

/**
 * Where a page that another one opened goes: right after its source, and a background tab also after the tabs that
 * descend from the source, so that several links line up in the order they were opened.
 */
export function linkedPageInsertionIndex(link: {
  readonly orderedIds: readonly string[];
  readonly sourceId: string;
  readonly disposition: LinkDisposition;
  readonly openerIdFor: (id: string) => string | null | undefined;
}): number {
  const { orderedIds, sourceId, openerIdFor } = link;
  const sourceIndex = orderedIds.indexOf(sourceId);
  if (sourceIndex < 0) return orderedIds.length;
  if (link.disposition !== 'background-tab') return sourceIndex + 1;

  function descendsFromSource(id: string): boolean {
    const seen = new Set<string>();
    for (let opener = openerIdFor(id); opener && !seen.has(opener); opener = openerIdFor(opener)) {
      if (opener === sourceId) return true;
      seen.add(opener);
    }
    return false;
  }

  const stranger = orderedIds.findIndex((id, index) => index > sourceIndex && !descendsFromSource(id));
  return stranger < 0 ? orderedIds.length : stranger;
}
