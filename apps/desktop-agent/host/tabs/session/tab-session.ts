import { join } from 'node:path';

import { scheduleQuietly } from '#common/schedule.ts';
import { storageTrouble } from '#common/storage/storage-trouble.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { BLANK_URL } from '#shared/tabs/addresses.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import { hostLog } from '../../app/host-log.ts';
import type { WorkspaceWindows } from '../../windows/contract.ts';
import type { SurfaceCoordinator } from '../surface-coordinator.ts';
import {
  belongingOf,
  isMinimized,
  keptPageOf,
  keptUrl,
  type MinimizedTabRecord,
  savedAppOf,
  type Tab,
} from '../tab.ts';
import { GLOBAL_SPACE_KEY, spaceKeyOf, type TabStore } from '../tab-store.ts';
import type { AddressSecrets } from './address-secrets.ts';
import {
  type BrowserSessionState,
  type ClosedTab,
  placeOf,
  type SavedWindow,
  type SessionTabRecord,
} from './saved-session.ts';
import { type BrowserSessionStateStore, createBrowserSessionStateStore } from './session-file.ts';

const SAVE_DELAY_MS = 150;
/** How long a save may be put off. Maps and players change their address all the time. */
const LONGEST_DELAY_MS = 5_000;
const NEXT_TRY_MS = 10_000;

/** The saving of the open tabs. Nothing is saved until what the file holds is among them. */
export interface TabSession {
  /** Something about a tab has changed: saves once the changes have paused. */
  scheduleBrowserSessionStateSave(): void;
  /** Which tabs there are has changed: saves now. A failure is only logged. */
  commitBrowserSessionTopology(): void;
  /**
   * Saves the tabs for whoever must not answer before they are on the disk. When the disk refuses, the person is told,
   * and goes on with tabs that aren't saved.
   */
  saveDurably(): Promise<void>;
  /**
   * Saves the tabs in one breath; fails with words for the person. A record is saved in the place of the tab that is
   * about to become it.
   */
  saveNow(record?: MinimizedTabRecord): void;
  /** The pages are about to go: saves them, and nothing after. When the save fails, so does this, changing nothing. */
  checkpointBrowserSessionForShutdown(): void;
  suspendBrowserSessionSaves(): void;
  /** What stands unfinished in the address box while the tab is shown. */
  keepTypedAddress(tabId: string, text: string): void;
  /** Of the window's tabs, those beside which something is written in Ask: also an empty one has to come back for that. */
  noteWrittenBeside(window: ShellWindow, tabIds: readonly string[]): void;
  isWrittenBeside(tabId: string): boolean;
  readonly isSuspended: boolean;
  /** Hands over what the file holds, and lets saving begin when all of that has been put back. */
  resumeWith(putBack: (saved: BrowserSessionState) => void): void;
  /** Of all windows, the one closed last first. They outlast the application. */
  readonly recentlyClosed: readonly ClosedTab[];
  keepRecentlyClosed(closed: readonly ClosedTab[]): void;
  /** The tab that had this id is among the open ones again, so the next save has it only there. */
  noteOpenAgain(closedId: string): void;
  /**
   * What is on screen when the window comes back: the tab selected. A private one doesn't come back, so it is the one
   * looked at before. A window that has closed owns no tabs any more: name those that it had.
   */
  returningTabOf(window: ShellWindow, pageIds?: readonly string[]): string;
  /** Those that were open beside the first one when the session was saved, and are not back yet. */
  awaitedWindows(): readonly SavedWindow[];
  /** Those of all other windows that are open, will come back, or may be opened again. */
  otherWindowKeys(key: string): readonly string[];
  /** Notes that a saved window is among the open ones, or could not be opened. */
  windowIsBack(window: SavedWindow): void;
  /** From now on the file is that of another profile, which has not been read yet. */
  useFolder(dataFolder: string): void;
}

export function createTabSession(parts: {
  readonly store: TabStore;
  readonly workspace: Pick<
    WorkspaceWindows,
    'registry' | 'selectedPageIdOf' | 'workspaceWindows' | 'contextOf'
  >;
  readonly surfaceOf: (window: ShellWindow) => Pick<SurfaceCoordinator, 'presentation'> | undefined;
  readonly addressSecrets: Pick<AddressSecrets, 'hide' | 'show'>;
  readonly tellPerson: (notice: string) => void;
}): TabSession {
  const { store, workspace } = parts;
  let file: BrowserSessionStateStore | undefined;
  let suspended = true;
  let cancelSave = () => {};
  /** When the first change was made that hasn't been saved. */
  let changedAt: number | undefined;
  const writtenBeside = new Set<string>();
  /** What the person knows to stand in the way; each save would say it again. */
  let toldTrouble: string | undefined;
  /**
   * The selected tab of the first window; each other one has its own. Noted at every change, because the last
   * save may come when the window is gone.
   */
  let selectedId = '';
  let activeSpaceId: string | null = null;
  let awaited: readonly SavedWindow[] = [];
  let recentlyClosed: readonly ClosedTab[] = [];

  /**
   * The tab that the window's strip has selected, also while the UI has something else in the place of its
   * page.
   */
  function selectedTabIdOf(window: ShellWindow): string {
    const { documentKind = '', committedTabId = '' } = parts.surfaceOf(window)?.presentation ?? {};
    // Its card for a page in trouble, a view such as the tasks, or what a new tab shows.
    const isCovered =
      ['error', 'workspace', 'home'].includes(documentKind) &&
      store.ordered().some(({ id }) => id === committedTabId);
    return workspace.selectedPageIdOf(window) || (isCovered ? committedTabId : '');
  }

  function noteSelection(): void {
    const window = workspace.registry.primary;
    if (!window) return;
    selectedId = selectedTabIdOf(window);
    ({ activeSpaceId = store.spaces.activeBrowserSpaceId } = workspace.contextOf(window));
    const selected = store.get(selectedId) ?? store.minimizedRecord(selectedId);
    if (!selected?.incognito) return;
    // It doesn't come back, so the person returns to the tab from before it.
    selectedId = store.lastShownIn(activeSpaceId ?? GLOBAL_SPACE_KEY, window)?.id ?? '';
  }

  function describe(replacement?: MinimizedTabRecord): BrowserSessionState {
    noteSelection();
    const saved = store.ordered().filter(isWorthSaving);
    const tabs = saved.map((tab) =>
      sessionTabRecord(tab.id === replacement?.id ? replacement : tab, selectedId),
    );
    const shownTabs = [...store.spaces.shownTabs]
      .map((id) => saved.findIndex((tab) => tab.id === id))
      .filter((place) => place >= 0);
    const places = shownTabs.flatMap((place) => {
      const tab = saved[place];
      return tab ? [[spaceKeyOf(tab), place]] : [];
    });
    // The file leaves out the tabs that cannot come back, and the places that name none.
    return {
      tabs,
      recentlyClosed,
      otherWindows: otherWindows(),
      activeSpaceId,
      lastActivePageBySpace: Object.fromEntries(places),
      shownTabs,
    };
  }

  /** Whether a tab is saved. An empty one that nobody has used is none that anybody misses. */
  function isWorthSaving(tab: Tab | MinimizedTabRecord): boolean {
    const isListed = !('view' in tab) || tab.userVisible;
    const url = 'view' in tab ? keptUrl(tab) : tab.url;
    const { taskOwnerId, typedAddress } = tab;
    const isUsed = !isUnused({ url, taskOwnerId, typedAddress }) || writtenBeside.has(tab.id);
    return isListed && !tab.incognito && isUsed;
  }

  function returningTabOf(
    window: ShellWindow,
    pageIds: readonly string[] = workspace.registry.pageIdsOf(window),
  ): string {
    const selectedId = selectedTabIdOf(window);
    const tabs = store.ordered().filter(({ id }) => pageIds.includes(id));
    if (!tabs.find(({ id }) => id === selectedId)?.incognito) return selectedId;
    const returning = tabs.filter((tab) => isWorthSaving(tab) && !isMinimized(tab)).map(({ id }) => id);
    return [...store.spaces.shownTabs].findLast((id) => returning.includes(id)) ?? '';
  }

  function otherWindows(): readonly SavedWindow[] {
    const { registry } = workspace;
    const front = workspace.workspaceWindows.find(registry.has);
    const open = registry.windows
      .filter((window) => window !== registry.primary)
      .map((window) => ({
        ...placeOf(window),
        pageIds: registry.pageIdsOf(window),
        selectedId: returningTabOf(window),
        inFront: window === front,
        key: workspace.contextOf(window).key,
      }));
    // One that is just coming back may not have all its tabs yet.
    return [...awaited, ...open.filter(({ key }) => !awaited.some((one) => one.key === key))];
  }

  function write(record?: MinimizedTabRecord): void {
    cancelSave();
    changedAt = undefined;
    if (!suspended) file?.write(describe(record));
  }

  function saveNow(record?: MinimizedTabRecord): void {
    try {
      write(record);
    } catch (cause) {
      throw new Error('Your browser session could not be saved. Please try again.', { cause });
    }
  }

  async function saveDurably(): Promise<void> {
    cancelSave();
    changedAt = undefined;
    if (suspended) return;
    try {
      await file?.writeAsync(describe());
      toldTrouble = undefined;
    } catch (error) {
      notSaved(error);
    }
  }

  function notSaved(error: unknown): void {
    hostLog.warn(`Could not save browser tabs: ${errorMessage(error)}`);
    const trouble = storageTrouble(error);
    if (trouble && trouble !== toldTrouble) parts.tellPerson(`Your open tabs can’t be saved. ${trouble}`);
    toldTrouble = trouble;
    cancelSave = scheduleQuietly(saveDurably, NEXT_TRY_MS);
  }

  function suspendBrowserSessionSaves(): void {
    suspended = true;
    cancelSave();
  }

  function keepRecentlyClosed(closed: readonly ClosedTab[]): void {
    recentlyClosed = closed;
    scheduleBrowserSessionStateSave();
  }

  function scheduleBrowserSessionStateSave(): void {
    if (suspended) return;
    noteSelection();
    cancelSave();
    changedAt ??= Date.now();
    const left = changedAt + LONGEST_DELAY_MS - Date.now();
    cancelSave = scheduleQuietly(saveDurably, Math.max(0, Math.min(SAVE_DELAY_MS, left)));
  }

  return Object.freeze({
    scheduleBrowserSessionStateSave,
    commitBrowserSessionTopology() {
      try {
        write();
      } catch (error) {
        notSaved(error);
      }
    },
    saveDurably,
    saveNow,
    checkpointBrowserSessionForShutdown() {
      saveNow();
      suspendBrowserSessionSaves();
    },
    suspendBrowserSessionSaves,
    keepTypedAddress(tabId, text) {
      const tab = store.get(tabId);
      if (!tab || tab.typedAddress === text) return;
      tab.typedAddress = text;
      scheduleBrowserSessionStateSave();
    },
    noteWrittenBeside(window, tabIds) {
      const changed = workspace.registry
        .pageIdsOf(window)
        .filter((id) => writtenBeside.has(id) !== tabIds.includes(id));
      for (const id of changed) if (!writtenBeside.delete(id)) writtenBeside.add(id);
      if (changed.length > 0) scheduleBrowserSessionStateSave();
    },
    isWrittenBeside: (tabId) => writtenBeside.has(tabId),
    get isSuspended() {
      return suspended;
    },
    resumeWith(putBack) {
      if (!file) return;
      const saved = file.read();
      // Its window has yet to take what was written, for which alone such a tab was saved.
      for (const { tabId, ...tab } of saved.tabs) if (tabId && isUnused(tab)) writtenBeside.add(tabId);
      awaited = saved.otherWindows;
      recentlyClosed = saved.recentlyClosed;
      putBack(saved);
      suspended = false;
    },
    get recentlyClosed() {
      return recentlyClosed;
    },
    keepRecentlyClosed,
    noteOpenAgain(closedId) {
      keepRecentlyClosed(recentlyClosed.filter(({ snapshot }) => snapshot.returning.tabId !== closedId));
    },
    returningTabOf,
    awaitedWindows: () => awaited,
    otherWindowKeys(key) {
      const open = workspace.registry.windows.map(workspace.contextOf);
      const gone = [...awaited, ...recentlyClosed.flatMap(({ window = [] }) => window)];
      return [...open, ...gone].map((window) => window.key).filter((one) => one !== key);
    },
    windowIsBack(window) {
      awaited = awaited.filter((other) => other !== window);
      scheduleBrowserSessionStateSave();
    },
    useFolder(dataFolder) {
      suspendBrowserSessionSaves();
      file?.close();
      file = createBrowserSessionStateStore(join(dataFolder, 'browser-session.json'), parts.addressSecrets);
    },
  } satisfies TabSession);
}

function isUnused(tab: Pick<SessionTabRecord, 'url' | 'taskOwnerId' | 'typedAddress'>): boolean {
  return tab.url === BLANK_URL && !tab.taskOwnerId && !tab.typedAddress;
}

function sessionTabRecord(tab: Tab | MinimizedTabRecord, selectedId: string): SessionTabRecord {
  const page =
    'view' in tab
      ? {
          ...keptPageOf(tab),
          minimized: tab.minimized,
          deferred: tab.deferredLoad,
        }
      : {
          url: tab.url,
          title: tab.title,
          answersForm: tab.answersForm === true,
          history: tab.history,
          minimized: true,
          deferred: true,
          ...tab.waiting,
        };
  return {
    ...page,
    tabId: tab.id,
    faviconUrl: tab.faviconUrl,
    active: tab.id === selectedId,
    typedAddress: tab.typedAddress,
    backgroundRetention: tab.backgroundRetention,
    ...belongingOf(tab),
    ...savedAppOf(tab),
  };
}
