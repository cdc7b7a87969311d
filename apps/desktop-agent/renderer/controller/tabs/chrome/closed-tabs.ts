import * as v from 'valibot';
import type { EveryMember } from '#shared/checks.ts';
import { maskMessage } from '#shared/secrets/typed-secrets.ts';
import { createSequence } from '#shared/sequence.ts';
import { BLANK_URL } from '#shared/tabs/addresses.ts';
import type { RecentlyClosedEntry } from '#shared/tabs/history.ts';
import { type ClosedTabSnapshot, type PageListEntry, spaceOfPage } from '#shared/tabs/pages.ts';
import type { BrowserTabView, RecentlyClosedTab } from '../../../contracts/tabs/chrome/tab-strip.ts';
import { HOME_TAB_ID } from '../../../page/workspace/tab-document.ts';
import type { PageParts } from '../../page-parts.ts';
import { createClosedPlaces } from './closed-places.ts';

type ClosingTab = Pick<
  BrowserTabView,
  'id' | 'url' | 'title' | 'iconUrl' | 'spaceId' | 'internal' | 'isTask'
>;

const STORAGE_KEY = 'orvanta.recently-closed-tabs';
const MOST_REMEMBERED = 20;

const StoredTabs = v.array(
  v.object({
    id: v.string(),
    url: v.string(),
    title: v.string(),
    iconUrl: v.string(),
    spaceId: v.nullable(v.string()),
    internal: v.boolean(),
    taskId: v.string(),
    closedAt: v.number(),
    place: v.exactOptional(v.number()),
    savedAppLaunch: v.exactOptional(v.boolean()),
    savedAppId: v.exactOptional(v.string()),
    savedAppAccountId: v.exactOptional(v.string()),
  } satisfies EveryMember<{ [Name in keyof RecentlyClosedTab]: v.GenericSchema }>),
);

/** The tabs that the user closed lately, newest first. They outlast a reload of the window's page. */
export function createClosedTabs(page: PageParts) {
  const { browser, taskTabs } = page.stores;
  let closed = storedTabs(sessionStorage.getItem(STORAGE_KEY));
  const inTurn = createSequence();
  const places = createClosedPlaces();

  function keep(list: readonly RecentlyClosedTab[]): void {
    closed = list.slice(0, MOST_REMEMBERED);
    try {
      sessionStorage.setItem(STORAGE_KEY, JSON.stringify(closed));
    } catch {
      // Then they last as long as the page.
    }
  }

  /** Changes the list of closed conversations. The host remembers only tabs that had a page. */
  function changeConversations(change: (all: readonly RecentlyClosedTab[]) => readonly RecentlyClosedTab[]) {
    const all = readConversations();
    const changed = change(all).slice(0, MOST_REMEMBERED);
    if (changed.length !== all.length || changed[0] !== all[0])
      window.OrvanPreferenceStorage.setUiPreference('closedConversations', JSON.stringify(changed));
  }

  const forgetConversation = (taskId: string | undefined) =>
    changeConversations((all) => all.filter((one) => one.taskId !== taskId));

  const pageIdOf = (id: string) =>
    taskTabs.nativeIdFor(browser.listedPage(id)?.taskOwnerId || taskTabs.resolveTaskId(id)) || id;

  /** Takes over what was closed, or opened again, in other windows. */
  async function catchUp(): Promise<void> {
    const known = await window.orvanBrowser?.getRecentlyClosed?.().catch(() => undefined);
    if (!known?.ok) return;
    const left = [...known.entries];
    const conversations = readConversations();
    const own = closed.filter((tab) => {
      const index = left.findIndex((entry) => isSame(tab, entry));
      if (index >= 0) left.splice(index, 1);
      const isConversation = conversations.some(({ taskId }) => taskId === tab.taskId);
      return index >= 0 || isConversation || (tab.place !== undefined && tab.internal);
    });
    const elsewhere = conversations.filter(({ taskId }) => !own.some((tab) => tab.taskId === taskId));
    const others = left.map(({ index, url, title, spaceId, taskOwnerId, closedAt }) => ({
      id: `closed-${index}-${url}`,
      url,
      title,
      iconUrl: '',
      spaceId,
      internal: false,
      taskId: taskOwnerId ?? '',
      closedAt,
    }));
    keep([...others, ...elsewhere, ...own].toSorted((one, other) => other.closedAt - one.closedAt));
  }

  /** Opens a closed tab again, in its own Space. */
  async function reopenClosedTab(
    which: { readonly id: string; readonly closedAt?: number },
    options?: { readonly withWindow: boolean },
  ): Promise<void> {
    const tab = closed.find(({ id, closedAt }) => id === which.id && closedAt === which.closedAt);
    // The host tells this page to open it, and no longer offers it.
    if (!tab || (await reopenByHost(tab, options))) return;
    await returnToSpace(page, tab.spaceId);
    const place = tab.place ?? places.of(tab.id);
    if ((await page.tabStrip.openAt(place, () => reopen(page, tab))) === false) return;
    keep(closed.filter((other) => other !== tab));
    forgetConversation(tab.taskId);
  }

  /** Opens again what was closed last. A window comes back whole. */
  async function reopenLast(): Promise<void> {
    await catchUp();
    const [last] = closed;
    if (last) await reopenClosedTab(last, { withWindow: true });
  }

  return Object.freeze({
    list: () => closed,
    beginIn: places.beginIn,
    /** Forgets the closed conversations when they have been deleted. */
    forgetConversations() {
      const gone = readConversations().map(({ taskId }) => taskId);
      keep(closed.filter(({ taskId }) => !gone.includes(taskId)));
      changeConversations(() => []);
    },
    clear() {
      keep([]);
      changeConversations(() => []);
    },
    catchUp,
    reopenClosedTab,
    /**
     * Opens again what was closed last. Pressed twice in a row, it brings back two tabs, not the same one
     * twice.
     */
    reopenLast: () => inTurn(reopenLast),

    /** Before the person closes these tabs: false when they want to keep what a page would lose. */
    async mayClose(closing: readonly Pick<ClosingTab, 'id'>[]): Promise<boolean> {
      const ids = closing.map(({ id }) => pageIdOf(id));
      const answer = await window.orvanBrowser?.askToLeavePages?.(ids).catch(() => undefined);
      return answer?.ok !== false;
    },

    /** Closes the tab, and remembers it once it is gone, unless it was private. False when it stays. */
    async close({ id, url, title, iconUrl, spaceId, internal, isTask }: ClosingTab): Promise<boolean> {
      const listed = browser.listedPage(id);
      const taskId = listed?.taskOwnerId || taskTabs.resolveTaskId(id);
      const isPrivate = listed?.incognito || taskTabs.get(taskId)?.incognito;
      const options = { detachTask: isTask, preserveAssistantThread: true };
      const place = browser.snapshot().browserTabOrder.indexOf(id);
      const ownPage = listed ?? browser.listedPage(taskTabs.nativeIdFor(taskId));
      const isConversation = taskId !== '' && (ownPage?.url ?? BLANK_URL) === BLANK_URL;
      // The host offers it again before it is gone.
      if (!isPrivate) places.remember([id, ownPage?.id ?? id], place);
      if (!(await page.browser.closeOpenBrowserPage(id, options))) return false;
      if (isPrivate) return true;
      const { savedAppId, savedAppAccountId, savedAppLaunch } = listed ?? {};
      const app = savedAppId ? { savedAppId, savedAppAccountId, savedAppLaunch } : {};
      const tab = { id, url, title, iconUrl, spaceId, internal, taskId, closedAt: Date.now(), place, ...app };
      keep([tab, ...closed]);
      if (isConversation) {
        const { place: _, ...shared } = { ...tab, title: maskMessage(title) };
        changeConversations((all) => [shared, ...all.filter((one) => one.taskId !== taskId)]);
      }
      page.browser.renderOpenBrowserPages();
      return true;
    },

    /**
     * Takes a tab from the closed ones when the host has it opened again. Gives the place that it had, if it
     * was closed in this window.
     */
    reopened({ url, taskOwnerId, returning }: Partial<ClosedTabSnapshot>): number | undefined {
      const tab = closed.find((one) => (taskOwnerId ? one.taskId === taskOwnerId : one.url === url));
      keep(closed.filter((other) => other !== tab));
      if (taskOwnerId) forgetConversation(taskOwnerId);
      return tab?.place ?? places.of(returning?.tabId);
    },
  });
}

export type ClosedTabs = ReturnType<typeof createClosedTabs>;

/**
 * Whether a closed tab is the one that the host knows. It is remembered here once the host has closed it:
 * what that closed later, at the same address, is another one.
 */
function isSame({ taskId, url, closedAt }: RecentlyClosedTab, known: RecentlyClosedEntry): boolean {
  if (taskId) return known.taskOwnerId === taskId;
  return !known.taskOwnerId && known.url === url && known.closedAt <= closedAt;
}

/** Brings a Space on screen. False when the person has gone on to another one before it was there. */
export async function returnToSpace({ stores, chromeSources }: PageParts, spaceId: string | null) {
  const isThere = () => stores.workspace.snapshot().activeSpaceId === spaceId;
  if (!isThere()) await chromeSources.activateSpace(spaceId);
  return isThere();
}

/** Opens a closed tab in its own Space. Among the tabs of another one it would be gone at the next choice. */
export async function openInItsSpace(
  page: PageParts,
  tab: Pick<PageListEntry, 'id' | 'incognito' | 'spaceId' | 'launchContextSpaceId'>,
): Promise<unknown> {
  if (!tab.incognito) await returnToSpace(page, spaceOfPage(tab));
  return page.browser.openExistingBrowserPage(tab.id);
}

/**
 * Has the host open a closed tab again. False for one that it doesn't remember, such as that of a task
 * without a page.
 */
async function reopenByHost(
  tab: RecentlyClosedTab,
  options?: { readonly withWindow: boolean },
): Promise<boolean> {
  const { getRecentlyClosed, reopenRecentlyClosed } = window.orvanBrowser ?? {};
  const known = await getRecentlyClosed?.().catch(() => undefined);
  const entry = known?.entries.find((one) => isSame(tab, one));
  if (!entry) return false;
  return (await reopenRecentlyClosed?.(entry.index, options).catch(() => undefined))?.ok === true;
}

function reopen(page: PageParts, tab: RecentlyClosedTab): Promise<unknown> {
  const { id, url, title, taskId, internal, savedAppId, savedAppAccountId, savedAppLaunch } = tab;
  if (id === HOME_TAB_ID) return page.browser.openExistingBrowserPage(id);
  if (taskId) return page.browser.openExistingBrowserPage(page.stores.taskTabs.url(taskId));
  if (internal) return page.documents.openInternalAddress(url);
  const app = { savedAppId, savedAppAccountId, savedAppLaunch };
  return page.browser.openNewBrowserTab({
    taskContext: false,
    url,
    title,
    ...app,
    returning: {},
  });
}

const readConversations = () =>
  storedTabs(window.OrvanPreferenceStorage.getUiPreference('closedConversations'));

function storedTabs(text: string | null): readonly RecentlyClosedTab[] {
  try {
    return v.parse(StoredTabs, JSON.parse(text || '[]')).slice(0, MOST_REMEMBERED);
  } catch {
    return [];
  }
}
