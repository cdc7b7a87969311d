// Keeps the active profile's history up with the tabs, and answers the pages that show it.
import { join } from 'node:path';

import { listOf, textOf } from '#shared/checks.ts';
import { safeHistoryUrl } from '#shared/tabs/history.ts';
import { parseWebUrl, plainHostname } from '#shared/web/web-url.ts';
import type { MainIpc } from '../../bridge/main-ipc.ts';
import type { ProfileMember } from '../../profile/local-profile.ts';
import { pdfName, type Tab } from '../tab.ts';
import type { TabListener } from '../tab-listeners.ts';
import {
  createNavigationHistoryStore,
  historyLimit,
  type NavigationHistoryStore,
} from './navigation-history.ts';

/**
 * How many entries are read when nobody says. More than anybody keeps: what is not listed can be neither
 * found nor deleted.
 */
const USUAL_PAGE_OF_ENTRIES = 3000;

export interface TabHistory {
  /** The active profile's; undefined before there is one. */
  readonly store: NavigationHistoryStore | undefined;
  readonly profileMember: ProfileMember;
  readonly listener: TabListener;
  /** Whether the person has been there. */
  knows(origin: string): Promise<boolean>;
  answerHistoryMethods(ipc: MainIpc): void;
}

/** The name of a page until it has one. The UI asks for it. */
const UNTITLED = 'Browser';
/**
 * How long a page has to keep an address for a visit. One that it left by itself sooner was only on the way
 * to the next.
 */
const STAYS_MS = 10_000;
/** How soon after a press a page may take the name of its next view, and only then the address. */
const LEADS_ON_MS = 3000;

/** Where a tab stands. */
interface Place {
  readonly url: string;
  readonly since: number;
  /** When the person came: at the first address, if the page has gone through several since. */
  readonly visitedAt: number;
  /** The page gave itself this address, without loading another document. */
  readonly isOwn: boolean;
  /** The person pressed something that led here. */
  readonly isChosen: boolean;
  /** The tab got its page back, as after a start, and perhaps was sent on: nobody has visited anything. */
  readonly isReturn: boolean;
  /** Somebody has pressed something in the page, or sent the tab on: it doesn't go by itself. */
  isPressed: boolean;
  /** When that was last so in this document, whatever address it had. */
  usedAt: number;
  /** What the page was called at the latest press. */
  titleAtPress: string;
  pressedAt: number;
  /** The person asked for this address, and wants to find it again, wherever it leads. */
  isAskedFor: boolean;
  readonly isRecorded: boolean;
  /** What the address was called before this visit. */
  readonly formerTitle: Promise<string>;
  /** How often the tab could go back or on to the address, this time among them. */
  readonly timesKept: number;
}

const timesKept = (tab: Tab, url: string) =>
  tab.view.state.history.entries.filter((entry) => entry.url === url).length;

/**
 * Whether the page still has the address that it left in its history, and has not put another in its place.
 */
const isKept = (tab: Tab, left: Place) => timesKept(tab, left.url) >= left.timesKept;

/** `forgetElsewhere` deals with what else tells that the person has been at these addresses; at any when left out. */
export function createTabHistory(forgetElsewhere: (urls?: readonly unknown[]) => void): TabHistory {
  let store: NavigationHistoryStore | undefined;
  const places = new WeakMap<Tab, Place>();
  /** When the history was last deleted. A page that nobody has used since doesn't bring itself back. */
  let deletedAt = 0;

  /** Notes a change of the history. That is no reason for a tab to fail. */
  function note(tab: Tab, change: (history: NavigationHistoryStore) => Promise<unknown>): void {
    if (store && tab.userVisible && !tab.incognito && !tab.internalDocument) change(store).catch(() => {});
  }

  /**
   * The address that the page has just given up for another, if that was no visit: maps, feeds and players change theirs
   * all the time, and would soon push everything else out.
   */
  function passedAddress(tab: Tab, left: Place | undefined): string {
    if (!left?.isOwn) return '';
    const hasStayed = left.isChosen || left.isPressed || Date.now() - left.since >= STAYS_MS;
    return isKept(tab, left) && hasStayed ? '' : left.url;
  }

  /** Whether the page has only sent the tab on by itself, before anybody could read it. */
  function isPassed(tab: Tab, left: Place): boolean {
    return !left.isPressed && !isKept(tab, left) && Date.now() - left.since < STAYS_MS;
  }

  const redirectingAddress = (tab: Tab, left: Place | undefined) =>
    left?.isRecorded && !left.isAskedFor && isPassed(tab, left) ? left.url : '';

  const listener: TabListener = {
    created(tab) {
      tab.view.on('pressed', () => {
        const place = places.get(tab);
        if (place)
          Object.assign(place, {
            isPressed: true,
            usedAt: Date.now(),
            titleAtPress: tab.view.state.title,
            pressedAt: Date.now(),
          } satisfies Partial<Place>);
      });
      tab.view.on('title', (title) => note(tab, (history) => history.updateTitle(tab.currentUrl, title)));
      tab.view.on('icons', (icons) => {
        if (icons.includes(tab.faviconUrl))
          note(tab, (history) => history.updateFavicon(tab.currentUrl, tab.faviconUrl));
      });
    },
    navigationBegun(tab) {
      const place = places.get(tab);
      if (place) Object.assign(place, { isPressed: true, usedAt: Date.now() } satisfies Partial<Place>);
    },
    visited(tab, { url, httpStatus }) {
      const left = places.get(tab);
      const isOwn = httpStatus === undefined;
      const instead = isOwn ? passedAddress(tab, left) : redirectingAddress(tab, left);
      const since = Date.now();
      const visitedAt = instead && left ? left.visitedAt : since;
      const isChosen = left?.isPressed === true;
      const isReturn = Boolean(tab.returningTo) || (left?.isReturn === true && !left.isPressed);
      tab.returningTo = '';
      const isRecorded = !isReturn && !(isOwn && url === left?.url);
      // A page that asks to sign in first, say, isn't what the address is known for.
      if (left && isPassed(tab, left))
        note(tab, async (history) => history.updateTitle(left.url, await left.formerTitle));
      // Some pages take the name of their next view first, and its address when that is loaded.
      if (isOwn && left && left.url !== url && since - left.pressedAt < LEADS_ON_MS)
        note(tab, (history) => history.updateTitle(left.url, left.titleAtPress));
      const formerTitle = Promise.resolve(store?.titleOf(url) ?? '').catch(() => '');
      const place = { url, since, visitedAt, isOwn, isChosen, isReturn, isRecorded, formerTitle };
      places.set(tab, {
        ...place,
        timesKept: timesKept(tab, url),
        isPressed: false,
        usedAt: isOwn && left ? left.usedAt : 0,
        titleAtPress: '',
        pressedAt: 0,
        isAskedFor: false,
      });
      if (!isRecorded) return;
      const page = parseWebUrl(url);
      const faviconUrl = page && plainHostname(page) === tab.faviconSiteKey ? tab.faviconUrl : '';
      const { title } = tab.view.state;
      const ledFrom = left && left.usedAt < deletedAt ? left.url : '';
      // A page that gives itself an address is still called as it was at the last one.
      const named = isOwn ? { firstTitle: title } : { title, firstTitle: page ? pdfName(page) : '' };
      const visit = { url, ...named, faviconUrl, instead, ledFrom };
      note(tab, (history) => history.record({ ...visit, visitedAt: new Date(visitedAt).toISOString() }));
    },
    // An address that led elsewhere is found again by what was typed.
    requestLoaded(tab, { url, title: asked }) {
      const place = places.get(tab);
      if (place?.isReturn) return;
      if (place) place.isAskedFor = true;
      if (safeHistoryUrl(url) === safeHistoryUrl(tab.currentUrl)) return;
      const firstTitle = asked === UNTITLED ? tab.view.state.title : asked;
      note(tab, (history) => history.record({ url, firstTitle }));
    },
  };

  function answerHistoryMethods(ipc: MainIpc): void {
    ipc.handle('orvan-browser:address-suggestions', async (_, query, options) => ({
      ok: true,
      suggestions: store && options?.incognito !== true ? await store.search(textOf(query)) : [],
    }));
    ipc.handle('orvan-browser:history', async (_, options) => {
      if (!store) return { ok: false, entries: [] };
      const query = textOf(options?.query).trim();
      const limit = historyLimit(options?.limit, USUAL_PAGE_OF_ENTRIES);
      if (!query) return { ok: true, entries: await store.list(limit) };
      const matches = await store.search(query, limit);
      return {
        ok: true,
        entries: matches.toSorted((one, other) => other.lastVisitedAt.localeCompare(one.lastVisitedAt)),
      };
    });
    ipc.handle('orvan-browser:history-clear', async () => {
      deletedAt = Date.now();
      forgetElsewhere();
      return { ok: (await store?.clear()) ?? false };
    });
    ipc.handle('orvan-browser:history-remove', async (_, urls) => {
      deletedAt = Date.now();
      const gone = store?.withLaterAddresses(listOf(urls)) ?? listOf(urls);
      forgetElsewhere(gone);
      return { ok: store !== undefined, removed: (await store?.remove(gone)) ?? 0 };
    });
  }

  return Object.freeze({
    get store() {
      return store;
    },
    profileMember: {
      enter({ data }) {
        store = createNavigationHistoryStore(join(data, 'navigation-history.json'));
      },
    },
    listener,
    async knows(origin) {
      const entries = (await store?.list()) ?? [];
      return entries.some(({ url }) => URL.parse(url)?.origin === origin);
    },
    answerHistoryMethods,
  } satisfies TabHistory);
}
