// Brings the saved tabs back: all of them into the list at once, and their pages afterwards, a few at a time.
import { pause, scheduleQuietly } from '#common/schedule.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { BLANK_URL } from '#shared/tabs/addresses.ts';
import { spaceOfPage } from '#shared/tabs/pages.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import { hostLog } from '../../app/host-log.ts';
import type { ProfileMember } from '../../profile/local-profile.ts';
import type { WorkspaceWindows } from '../../windows/contract.ts';
import { backgroundRetentionForKnownProvider } from '../memory/retention.ts';
import type { TabNavigation } from '../navigation.ts';
import type { PageList } from '../page-list.ts';
import { newTabId, type PageViews } from '../page-views.ts';
import {
  isSavedAppPage,
  type MinimizedTabRecord,
  minimizedPageRecord,
  type Tab,
  untitledPageName,
} from '../tab.ts';
import { spaceKeyOf, type TabStore } from '../tab-store.ts';
import type { IncognitoSessions } from './private-sessions.ts';
import type { BrowserSessionState, ClosedTab, SessionTabRecord } from './saved-session.ts';
import type { TabSession } from './tab-session.ts';

/**
 * How long the waiting tabs let the window's own page go first. One that the person selects meanwhile opens at once.
 */
const OPEN_AFTER_MS = 1_000;
/**
 * How long they wait for other windows, which take their tabs along: a page that is there by then would load again and
 * come last.
 */
const WINDOWS_LIMIT_MS = 30_000;
const OPENED_AT_ONCE = 2;
/** How long a page keeps the others waiting. */
const LOADED_WITHIN_MS = 3_000;
/** How many tabs are opened: hundreds of pages would slow the machine down. The others wait until they are shown. */
const MOST_OPENED = 50;

export interface TabRestoring {
  /**
   * Lists the saved tabs in the window, before those that are open already, and lets saving begin. They are `waiting`
   * for their pages. Nothing happens while the session is being saved.
   */
  restoreBrowserSessionState(window: ShellWindow | undefined): void;
  /** Makes the pages of the waiting tabs, up to a limit, and loads those that are not deferred. Never fails. */
  openWaitingTabs(): Promise<void>;
  /** Gives a window that takes the place of the last one the tabs which that one had. */
  windowOpened(window: ShellWindow): void;
  readonly profileMember: ProfileMember;
  /** Called when it is read what brings the tabs of the new profile back. */
  profileChanged(): void;
}

export function createTabRestoring(parts: {
  readonly store: TabStore;
  readonly session: TabSession;
  readonly workspace: Pick<WorkspaceWindows, 'current' | 'registry' | 'selectedPageIdOf' | 'updateContext'>;
  readonly views: Pick<PageViews, 'reviveMinimizedBrowserPage'>;
  readonly navigation: Pick<TabNavigation, 'restoreDiscardedBrowserView'>;
  readonly pageList: Pick<PageList, 'emitOpenBrowserPages'>;
  readonly incognitoSessions: Pick<IncognitoSessions, 'clearIfUnused'>;
  readonly quitting: () => boolean;
}): TabRestoring {
  const { store, session, workspace, pageList, quitting } = parts;
  const tried = new WeakSet<MinimizedTabRecord>();
  /** Whether the profile's tabs have begun to come back. Until then the profile is only a provisional one. */
  let hasStarted = false;

  function restoreBrowserSessionState(window: ShellWindow | undefined): void {
    hasStarted = true;
    if (!window || !session.isSuspended || quitting()) return;
    session.resumeWith((saved) => {
      const openTabs = store.ordered();
      const records = saved.tabs.map(recordFor);
      for (const record of records) {
        if (openTabs.some(({ id }) => id === record.id)) continue;
        if (openTabs.some(({ taskOwnerId }) => taskOwnerId === record.taskOwnerId)) record.taskOwnerId = null;
        store.addMinimized(record, window);
      }
      store.moveToEnd(openTabs.map(({ id }) => id));
      if (records.length > 0) restoreSelection(window, saved, records);
    });
    pageList.emitOpenBrowserPages();
  }

  /**
   * Brings the saved selection back. Nothing is shown: the UI finds the selection in the list. There is none when Home
   * or a task was there.
   */
  function restoreSelection(
    window: ShellWindow,
    saved: BrowserSessionState,
    records: readonly MinimizedTabRecord[],
  ): void {
    const { spaces } = store;
    const isShownIn = (space: string, record: MinimizedTabRecord | undefined) =>
      record?.waiting?.minimized === false && spaceKeyOf(record) === space;
    const leaves = ({ id }: MinimizedTabRecord) =>
      saved.otherWindows.some(({ pageIds }) => pageIds.includes(id));

    const shown = records[saved.tabs.findIndex(({ active }) => active)];
    spaces.activeBrowserSpaceId = shown ? spaceOfPage(shown) : saved.activeSpaceId;
    workspace.updateContext(window, { activeSpaceId: spaces.activeBrowserSpaceId });
    // Earlier versions knew only the last one of each Space.
    for (const index of [...saved.shownTabs, ...Object.values(saved.lastActivePageBySpace)]) {
      const record = records[index];
      if (record?.waiting?.minimized === false) store.noteShown(record.id);
    }

    if (workspace.selectedPageIdOf(window) || !shown) return;
    const space = spaceKeyOf(shown);
    const last = records[saved.lastActivePageBySpace[space] ?? -1];
    const candidates = [shown, ...(last ? [last] : []), ...records];
    const selected = candidates.find((record) => isShownIn(space, record) && !leaves(record));
    workspace.updateContext(window, { activeBrowserViewId: selected?.id ?? null });
  }

  async function openWaitingTabs(): Promise<void> {
    await pause(OPEN_AFTER_MS);
    const end = performance.now() + WINDOWS_LIMIT_MS;
    while (session.awaitedWindows().length > 0 && performance.now() < end) await pause(100);
    let left = MOST_OPENED;
    const oneAfterAnother = async () => {
      while (left-- > 0 && !quitting()) {
        const record = nextWaiting();
        if (!record) return;
        const began = performance.now();
        await open(record);
        // The machine is the person's for as long again.
        await pause(performance.now() - began);
      }
    };
    await Promise.all(Array.from({ length: OPENED_AT_ONCE }, oneAfterAnother));
  }

  function nextWaiting(): MinimizedTabRecord | undefined {
    const waiting = store.minimizedRecords().filter((record) => record.waiting && !tried.has(record));
    return waiting.find(({ id }) => id === workspace.selectedPageIdOf(workspace.current)) ?? waiting[0];
  }

  /**
   * Makes the page of a restored tab. One whose page cannot be made stays in the list and in the session, and is tried
   * again when it is shown.
   */
  async function open(record: MinimizedTabRecord): Promise<void> {
    tried.add(record);
    try {
      const tab = await parts.views.reviveMinimizedBrowserPage(record.id);
      const loads = tab && !record.waiting?.deferred && parts.navigation.restoreDiscardedBrowserView(tab);
      pageList.emitOpenBrowserPages();
      if (loads) await untilLoaded(tab);
    } catch (error) {
      if (store.minimizedRecord(record.id) === record && !quitting())
        hostLog.warn(`Could not restore browser tab ${record.id}: ${errorMessage(error)}`);
    }
  }

  function restoreAgain(window: ShellWindow | undefined): void {
    if (!hasStarted) return;
    restoreBrowserSessionState(window);
    void openWaitingTabs();
  }

  return Object.freeze({
    restoreBrowserSessionState,
    openWaitingTabs,
    windowOpened(window) {
      if (workspace.registry.windows.length === 1) restoreAgain(window);
    },
    profileMember: {
      leave() {
        if (store.all().length > 0)
          throw new Error('Close the active browser profile before switching accounts.');
        if (store.minimizedRecords().length > 0) session.saveNow();
      },
      enter({ data }) {
        session.useFolder(data);
        for (const { id, incognito, partition = '' } of store.minimizedRecords()) {
          store.forget(id);
          if (incognito) void parts.incognitoSessions.clearIfUnused(partition);
        }
        store.spaces.activeBrowserSpaceId = null;
        for (const window of workspace.registry.windows)
          workspace.updateContext(window, { activeSpaceId: undefined });
      },
    },
    profileChanged: () => restoreAgain(workspace.current),
  } satisfies TabRestoring);
}

function untilLoaded({ view }: Tab): Promise<void> {
  return new Promise((resolve) => {
    const cancel = scheduleQuietly(end, LOADED_WITHIN_MS);
    const off = view.on('loading', (loading) => loading || end());
    function end(): void {
      cancel();
      off();
      resolve();
    }
  });
}

/** A closed tab that is listed again. Its page is made when it is shown. */
export function recordOfClosed({ snapshot, window }: ClosedTab): MinimizedTabRecord {
  const { returning, ...page } = snapshot;
  return recordFor({
    ...page,
    ...returning,
    tabId: returning.tabId ?? null,
    active: false,
    minimized: window?.wasMinimized === true,
  });
}

function recordFor(saved: SessionTabRecord): MinimizedTabRecord {
  const { url, title, faviconUrl = '', minimized = false, deferred = false } = saved;
  const id = saved.tabId ?? newTabId('restored');
  const record = minimizedPageRecord(
    { ...saved, id, faviconUrl, incognito: false, lastActivatedAt: 0 },
    saved,
  );
  if (minimized && !isSavedAppPage(saved) && url !== BLANK_URL) return record;
  return {
    ...record,
    title: title || untitledPageName(url),
    taskOwnerId: saved.taskOwnerId,
    typedAddress: saved.typedAddress,
    backgroundRetention: saved.backgroundRetention ?? backgroundRetentionForKnownProvider(url),
    // A minimized saved app goes on working out of sight.
    waiting: { minimized, deferred: deferred && !minimized },
  };
}
