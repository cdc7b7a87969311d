// What the file of the open tabs holds, and the rules that everything read from it or written to it passes.
import { randomUUID } from 'node:crypto';

import { type EveryMember, listOf, membersOf, textOf, type Unread, withoutAbsent } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import { withoutSecrets } from '#shared/secrets/secret-members.ts';
import { BLANK_URL, isInternalUrl, isWebUrl } from '#shared/tabs/addresses.ts';
import { parseInternalTabUrl } from '#shared/tabs/internal-documents.ts';
import type {
  BackgroundRetention,
  ClosedTabSnapshot,
  PageHistory,
  PastPage,
  ReopenedPage,
  ReturningPage,
  SavedAppLaunch,
  TabBelonging,
} from '#shared/tabs/pages.ts';
import { withoutHandoffFragment } from '#shared/web/handoff-fragment.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { Bounds, ShellWindow } from '#shell/types/index.ts';
import { reachedFileUrl } from '../local-files.ts';
import {
  backgroundRetentionFrom,
  belongingOf,
  isSavedAppPage,
  savedAppOf,
  shortText,
  spaceIdFrom,
  taskOwnerIdFrom,
} from '../tab.ts';

const LONGEST_TAB_ID = 240;
const LONGEST_FAVICON_URL = 8_192;
const LONGEST_TYPED = 2_000;
/** The longest state of a page that is saved. Every save writes them all. */
const LONGEST_STATE = 20_000;
const MOST_JUDGED = 500;
/** The most steps back, and as many forward, that outlast the tab's page. */
const MOST_STEPS = 20;

export interface SessionTabRecord extends TabBelonging, SavedAppLaunch, ReturningPage {
  readonly minimized?: boolean;
  /** A task or a conversation finds its tab again by it. */
  readonly tabId: string | null;
  readonly url: string;
  /** It comes back without loading, until it is shown. */
  readonly deferred?: boolean;
  readonly title?: string;
  /** Kept only for a minimized tab. */
  readonly faviconUrl?: string;
  readonly active: boolean;
  /** Typed for it into the address box, and not opened. */
  readonly typedAddress?: string | undefined;
  readonly backgroundRetention: BackgroundRetention | null;
}

export interface WindowPlace {
  /** Those it goes back to when it is maximized. */
  readonly bounds: Bounds;
  readonly maximized?: boolean;
}

export function placeOf({ state, normalBounds }: Pick<ShellWindow, 'state' | 'normalBounds'>): WindowPlace {
  const bounds = normalBounds.width > 0 ? normalBounds : state.bounds;
  return { bounds, ...(state.maximized && { maximized: true }) };
}

/** One that was open beside the first, which has all other tabs. */
export interface SavedWindow extends WindowPlace {
  readonly pageIds: readonly string[];
  readonly selectedId: string;
  /** The person was in this one last. */
  readonly inFront: boolean;
  /** Its page finds its conversations again by it. */
  readonly key: string;
}

export interface ClosedTab {
  readonly snapshot: ClosedTabSnapshot;
  readonly closedAt: number;
  /** It closed with its window, at the same moment as all others there. */
  readonly window?: ClosedWithWindow;
}

export interface ClosedWithWindow extends WindowPlace {
  readonly key: string;
  readonly wasShown: boolean;
  readonly wasMinimized: boolean;
}

/** A conversation without a website, closed with its window. Its title is kept by the window's page alone. */
export function isConversation({ snapshot }: ClosedTab): boolean {
  return snapshot.url === BLANK_URL && Boolean(snapshot.taskOwnerId);
}

export interface BrowserSessionState {
  readonly tabs: readonly SessionTabRecord[];
  /** The one closed last first. */
  readonly recentlyClosed: readonly ClosedTab[];
  readonly otherWindows: readonly SavedWindow[];
  readonly activeSpaceId: string | null;
  /** Places in `tabs`, by `spaceKeyOf`. */
  readonly lastActivePageBySpace: Readonly<Record<string, number>>;
  /** Places in `tabs` of those that were on screen, the last one at the end. Each window has its own last one. */
  readonly shownTabs: readonly number[];
}

/** Makes a sound session of anything: of every version of the file, and of what the host is about to save. */
export function sanitizeState(value: unknown): BrowserSessionState {
  const state = membersOf(value as Unread<BrowserSessionState>);
  const tabs: SessionTabRecord[] = [];
  /** The place of each tab in the saved list. Those that are left out move the later ones up. */
  const places = new Map<number, number>();
  for (const [index, given] of listOf(state.tabs).entries()) {
    const tab = sanitizeTab(given, tabs);
    if (tab) places.set(index, tabs.push(tab) - 1);
  }

  const lastActive = Object.entries(membersOf(state.lastActivePageBySpace)).flatMap(([space, index]) => {
    const key = spaceIdFrom(space);
    const place = places.get(Math.round(Number(index ?? Number.NaN)));
    return key && place !== undefined ? [[key, place] as const] : [];
  });
  return {
    tabs,
    recentlyClosed: listOf(state.recentlyClosed).flatMap((closed) => sanitizeClosedTab(closed) ?? []),
    otherWindows: listOf(state.otherWindows).flatMap((window) => sanitizeWindow(window, tabs) ?? []),
    activeSpaceId: spaceIdFrom(state.activeSpaceId),
    lastActivePageBySpace: Object.fromEntries(lastActive),
    shownTabs: listOf(state.shownTabs).flatMap((place) => places.get(Number(place)) ?? []),
  };
}

function sanitizeWindow(value: unknown, tabs: readonly SessionTabRecord[]): SavedWindow | undefined {
  const { pageIds: ids, selectedId, inFront, key } = membersOf(value as Unread<SavedWindow>);
  const place = soundPlace(value);
  const pageIds = listOf(ids)
    .map(textOf)
    .filter((id) => tabs.some(({ tabId }) => tabId === id));
  if (!place || (pageIds.length === 0 && !key)) return undefined;
  return { ...place, pageIds, selectedId: textOf(selectedId), inFront: inFront === true, key: keyFrom(key) };
}

const keyFrom = (value: unknown) => shortText(value) || randomUUID();

function soundPlace(value: unknown): WindowPlace | undefined {
  const { bounds: given, maximized } = membersOf(value as Unread<WindowPlace>);
  const { x, y, width, height } = membersOf(given as Unread<Bounds>);
  const bounds = { x: Number(x), y: Number(y), width: Number(width), height: Number(height) };
  const isSound = Object.values(bounds).every(Number.isSafeInteger) && bounds.width > 0 && bounds.height > 0;
  return isSound ? { bounds, ...(maximized === true && { maximized }) } : undefined;
}

function sanitizeTab(value: unknown, earlier: readonly SessionTabRecord[]): SessionTabRecord | undefined {
  const tab = membersOf(value as Unread<SessionTabRecord>);
  const url = safeRestoredTabUrl(tab.url);
  if (!url) return undefined;

  const unique = (member: 'tabId' | 'taskOwnerId', id: string | null) =>
    earlier.some((other) => other[member] === id) ? null : id;
  const savedAppLaunch = tab.savedAppLaunch === true;
  const savedAppId = shortText(tab.savedAppId);
  const minimized = tab.minimized === true;
  const givesUpPage = minimized && !isSavedAppPage({ savedAppLaunch, savedAppId });
  const deferred = (tab.deferred === true || givesUpPage) && url !== BLANK_URL;
  const history = safeHistory(tab.history);
  return withoutAbsent({
    minimized: minimized || undefined,
    tabId: unique('tabId', durableTabId(tab.tabId)),
    url,
    deferred: deferred || undefined,
    title: url === BLANK_URL ? undefined : shortText(tab.title),
    answersForm: tab.answersForm === true || undefined,
    history: history ?? undefined,
    faviconUrl: deferred && minimized ? shortText(tab.faviconUrl, LONGEST_FAVICON_URL) : undefined,
    active: tab.active === true && !minimized && !earlier.some(({ active }) => active),
    typedAddress: shortText(tab.typedAddress, LONGEST_TYPED) || undefined,
    spaceId: spaceIdFrom(tab.spaceId),
    launchContextSpaceId: spaceIdFrom(tab.launchContextSpaceId),
    backgroundRetention: backgroundRetentionFrom(tab.backgroundRetention),
    taskOwnerId: unique('taskOwnerId', taskOwnerIdFrom(tab.taskOwnerId)),
    savedAppLaunch,
    savedAppId: (savedAppLaunch && savedAppId) || undefined,
    savedAppAccountId: (savedAppLaunch && savedAppId && shortText(tab.savedAppAccountId)) || undefined,
  } satisfies EveryMember<SessionTabRecord>);
}

function sanitizeClosedTab(value: unknown): ClosedTab | undefined {
  const { snapshot, closedAt, window } = membersOf(value);
  const { wasShown, wasMinimized, key, tabId } = membersOf(window);
  const place = soundPlace(window);
  const { returning, ...page } = membersOf(snapshot);
  // Earlier versions had the id only with the window.
  const tab = sanitizeTab({ tabId, ...page, ...membersOf(returning) }, []);
  if (!tab || !Number.isSafeInteger(closedAt)) return undefined;
  if (tab.url === BLANK_URL && tab.taskOwnerId && !place) return undefined;
  const { url, title = '', answersForm, history, backgroundRetention } = tab;
  return {
    snapshot: {
      url,
      title,
      returning: {
        answersForm,
        history,
        tabId: tab.tabId ?? undefined,
      } satisfies EveryMember<ReopenedPage>,
      backgroundRetention,
      ...belongingOf(tab),
      ...savedAppOf(tab),
    },
    closedAt: Number(closedAt),
    ...(place && {
      window: {
        ...place,
        key: keyFrom(key),
        wasShown: wasShown === true,
        wasMinimized: wasMinimized === true,
      },
    }),
  };
}

function durableTabId(value: unknown): string | null {
  const id = textOf(value).trim();
  const hasControl = [...id].some((character) => character < ' ' || character === '\x7f');
  return id && id.length <= LONGEST_TAB_ID && !hasControl ? id : null;
}

/** Histories that have been looked at: most tabs have gone nowhere since the last save. */
const safeHistories = new WeakMap<object, PageHistory | null>();

/**
 * A tab's history as it is saved: its web pages, by the same rule as the tabs' addresses. Null when it tells
 * no more than the tab's address does.
 */
function safeHistory(value: unknown): PageHistory | null {
  const given = membersOf(value as Unread<PageHistory>);
  const known = safeHistories.get(given);
  if (known !== undefined) return known;
  const entries = listOf(given.entries);
  const place = Number(given.current);
  const safe = (list: readonly unknown[]) => list.map(safeEntry).filter(({ url }) => isWebUrl(url));
  const before = safe(entries.slice(0, Math.max(0, place))).slice(-MOST_STEPS);
  const after = safe(entries.slice(place + 1)).slice(0, MOST_STEPS);
  const all = [...before, safeEntry(entries[place]), ...after];
  const leadsSomewhere = all.length > 1 || all.some(({ state }) => state);
  const history = leadsSomewhere ? { entries: all, current: before.length } : null;
  safeHistories.set(given, history);
  return history;
}

function safeEntry(value: unknown): PageHistory['entries'][number] {
  const { url, title, answersForm, state } = membersOf(value as Unread<PastPage>);
  return withoutAbsent({
    url: safeRestoredTabUrl(url),
    title: shortText(title),
    answersForm: answersForm === true || undefined,
    state: safeState(textOf(state)),
  } satisfies EveryMember<PastPage>);
}

/** Whether they hold no secret. Looking takes long, and most have been in the last save already. */
const judgedStates = new Map<string, boolean>();

/** All of it or nothing: a part could mislead the page. */
function safeState(text: string): string | undefined {
  if (!text || text.length > LONGEST_STATE) return undefined;
  if (judgedStates.size > MOST_JUDGED) judgedStates.clear();
  const known = judgedStates.get(text);
  const state = known === undefined && parseJson(text);
  const isSafe = known ?? JSON.stringify(withoutSecrets(state)) === JSON.stringify(state);
  judgedStates.set(text, isSafe);
  return isSafe ? text : undefined;
}

/**
 * A blank page, one of the application's own, a local file or a web address, without a login and what hands a sign-in
 * over. Else the empty text. Codes and tokens stay, as many a page can't be opened without: the file has them sealed.
 */
export function safeRestoredTabUrl(value: unknown): string {
  const text = textOf(value).trim();
  if (text === BLANK_URL) return text;
  if (isInternalUrl(text)) return parseInternalTabUrl(text)?.displayUrl ?? '';
  const url = parseWebUrl(text) ?? URL.parse(reachedFileUrl(text));
  if (!url) return '';
  return withoutHandoffFragment(Object.assign(url, { username: '', password: '' })).href;
}
