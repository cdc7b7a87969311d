// What people filled in and how far they had read comes back with a page that its process, its window, the engine or
// the application took along, with Back and Forward, and with a closed tab for as long as that can be had back. So does
// what the page's site keeps for the tab alone, such as a sign-in.
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';

import { pause, scheduleQuietly } from '#common/schedule.ts';
import { logFailure } from '#common/storage/storage-trouble.ts';
import {
  readVersionedStore,
  type VersionedStoreOptions,
  writeVersionedStore,
} from '#common/storage/versioned-store.ts';
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import { createSequence } from '#shared/sequence.ts';
import { BLANK_URL, isWebUrl } from '#shared/tabs/addresses.ts';
import { isReportAddress } from '#shared/web/report-addresses.ts';
import { isProtectedAuthenticationUrl } from '#shared/web/sign-in-hosts.ts';
import type {
  AnsweredRequest,
  Frame,
  RequestFilter,
  RequestInfo,
  SessionStorage,
} from '#shell/types/index.ts';
import type { AuthorizedIpcRegistrar } from '../../bridge/authorized-ipc.ts';
import type { SecureStorage } from '../../profile/credentials/secure-storage.ts';
import type { ProfileMember } from '../../profile/local-profile.ts';
import { createTypedTextSaves } from '../../profile/typed-text-saves.ts';
import type { MinimizedTabRecord, Tab } from '../tab.ts';
import type { TabListener } from '../tab-listeners.ts';
import type { TabLookup } from '../tab-store.ts';
import {
  byWords,
  changeFields,
  type LeftPage,
  missedOf,
  notInUse,
  unsentOf,
  withoutSent,
  withSent,
} from './left-page.ts';
import type { LeftDocument, LeftPageChannel } from './page/left-document.ts';
import {
  notePageHasSaved,
  notePageHasSent,
  putBackEarly,
  putBackWhatWasLeft,
  putBackWhenPressed,
} from './page/left-page.in-page.ts';
import { leftDocumentFrom, storageFrom } from './read-left-document.ts';
import { safeRestoredTabUrl } from './saved-session.ts';

const MOST_LETTERS = 2_000_000;
const MOST_STORED_LETTERS = 100_000;
/** What pages send by themselves. Forms are told by the page. */
const MAY_SAVE: RequestFilter = { types: ['fetch', 'websocket'], schemes: ['http', 'https', 'ws', 'wss'] };
const NEXT_NEWS_MS = 100;
/**
 * How long before a page was left a request may have taken its text. Many send one, and go on as soon as it
 * is on its way.
 */
const SENT_BEFORE_MS = 2_000;
/** How long a page may take to tell what it keeps. One that does nothing any more keeps nobody waiting. */
const STORAGE_LIMIT_MS = 500;
/**
 * How long after a press a page is asked what it keeps. Whoever writes presses the next key sooner, and most
 * sites have answered to a button by then.
 */
const STORAGE_AFTER_PRESS_MS = 2_000;
const LEFT: LeftPageChannel = 'orvan-browser-page:left';
const MET_OTHER_TEXT: LeftPageChannel = 'orvan-browser-page:met-other-text';
const STORE: VersionedStoreOptions<{ pages?: unknown; sealed?: unknown }> = {
  version: 1,
  holds: 'unsent',
  keepsCopy: true,
  createDefault: () => ({ pages: [] }),
};

interface TabPages {
  readonly incognito: boolean;
  /** The tab can only be had back. */
  closed: boolean;
  /** What the page on screen tells. */
  present?: LeftPage | undefined;
  /** It sends a form, and the site has not answered yet. Nobody knows whether one that has left got there. */
  sending: 'begun' | 'left' | undefined;
  /** Those that the tab lost. One may have to wait until the person has signed in again. */
  lost: readonly LeftPage[];
  /** Of the present page: the documents that have not got back yet what was left in them. */
  awaited: Set<string>;
  /**
   * Those that Back and Forward lead to, by their place in the tab's history. The engine forgets what was in a page when
   * the next one is of another site.
   */
  readonly past: Map<number, LeftPage>;
  /** The place of the present page. */
  at: number;
  /** What a page has told before anybody knew its place in the history. */
  readonly early: Map<string, LeftDocument>;
}

export interface LeftPages {
  readonly listener: TabListener;
  answerPages(ipc: AuthorizedIpcRegistrar): void;
  /** The tab's page is about to be loaded again without being left. */
  losesPage(tab: Tab): void;
  /**
   * The person has the page loaded anew. What went with a form comes back as long as the site has not answered, and
   * everything does when the page hung.
   */
  reloads(tab: Tab): void;
  /** The tab was made for the page of one that was closed. */
  reopens(tab: Tab | MinimizedTabRecord, closedId: string): void;
  /** Notes what the pages of these tabs keep, for they may be about to go. */
  noteStorages(tabs: readonly Tab[]): Promise<void>;
  /** Forgets what was left in tabs that nobody can have back any more. */
  forget(ids: readonly string[]): void;
  /** Of the tab's history only these places are left, in this order. */
  movePast(id: string, places: readonly number[]): void;
  /** Before the saved tabs load. Later calls for the same profile do nothing. */
  read(): Promise<void>;
  /** Settles when everything is on the disk. */
  saved(): Promise<void>;
  readonly profileMember: ProfileMember;
}

export function createLeftPages(parts: {
  readonly store: TabLookup;
  readonly storage: () => Pick<SecureStorage, 'unasked'>;
  /** `isLasting`: it stays until it is dismissed, as it has the only copy of a text. */
  readonly tellPerson: (notice: string, isLasting?: boolean) => void;
}): LeftPages {
  const { store } = parts;
  const pagesOf = new Map<string, TabPages>();
  /** What pages keep for their tabs, by the tabs' ids. None of them is private. */
  const storages = new Map<string, SessionStorage>();
  /** Tabs in which the person has pressed something. Their sites may have noted something since. */
  const pressedTabs = new Set<Tab>();
  let cancelNoting = () => {};
  let file = '';
  /** Whether the file has been read. Nothing is written over what has not been. */
  let isRead = false;
  const inOrder = createSequence();
  /** When a tab's page has sent something that it has yet to be told of. */
  const sentAt = new WeakMap<Tab, number[]>();
  /** What the site has just taken from the tab's page. */
  const taken = new WeakMap<Tab, readonly { readonly body: string; readonly at: number }[]>();
  const saves = createTypedTextSaves({ write: save, tellPerson: parts.tellPerson });

  function entryOf({ id, incognito }: Pick<Tab, 'id' | 'incognito'>): TabPages {
    const entry = pagesOf.get(id) ?? {
      incognito,
      closed: false,
      sending: undefined,
      lost: [],
      awaited: new Set(),
      past: new Map(),
      at: -1,
      early: new Map(),
    };
    pagesOf.set(id, entry);
    return entry;
  }

  function losesPage(tab: Pick<Tab, 'id'>): void {
    const entry = pagesOf.get(tab.id);
    entry?.early.clear();
    if (!entry?.present) return;
    const page = presentIn(entry, entry.present);
    entry.lost = [page];
    // The tab may come back to another page, such as one that had failed to load, and Back leads to this one.
    entry.past.set(entry.at, page);
    entry.present = undefined;
    entry.sending = undefined;
  }

  function reloads(tab: Tab): void {
    const { phase } = tab.loadState.snapshot();
    // A file may be the answer. And where the site couldn't be reached, what loads anew is the answer, not the form.
    const isThere = phase !== 'download' && !tab.lastLoadError;
    if (phase === 'unresponsive' || (isThere && pagesOf.get(tab.id)?.sending)) losesPage(tab);
  }

  function forget(ids: readonly string[]): void {
    const known = ids.filter((id) => pagesOf.has(id) || storages.has(id));
    for (const id of known) {
      pagesOf.delete(id);
      storages.delete(id);
    }
    if (known.length > 0) saves.soon();
  }

  async function noteStorage(tab: Tab): Promise<void> {
    const { id, currentUrl, view } = tab;
    if (tab.incognito || !tab.userVisible) return;
    if (!isWebUrl(currentUrl) || isProtectedAuthenticationUrl(currentUrl)) return;
    const storage = await view.sessionStorage(MOST_STORED_LETTERS);
    if (!store.isLive(tab) || isDeepStrictEqual(storage, storages.get(id))) return;
    if (storage && storage.items.length > 0) storages.set(id, storage);
    else if (!storages.delete(id)) return;
    saves.soon();
  }

  /** Reads what the tab's page keeps, once the person pauses. */
  function noteStorageSoon(tab: Tab): void {
    pressedTabs.add(tab);
    cancelNoting();
    cancelNoting = scheduleQuietly(() => {
      void noteStorages([...pressedTabs]);
      pressedTabs.clear();
    }, STORAGE_AFTER_PRESS_MS);
  }

  async function noteStorages(tabs: readonly Tab[]): Promise<void> {
    await Promise.race([Promise.allSettled(tabs.map(noteStorage)), pause(STORAGE_LIMIT_MS)]);
  }

  function returnStorage({ id, view }: Tab): void {
    const storage = storages.get(id);
    if (storage) view.returnSessionStorage(storage).catch(() => {});
  }

  function returnEarly(tab: Tab): void {
    const [lost] = pagesOf.get(tab.id)?.lost ?? [];
    if (lost) putInEarly(tab, withoutSent(lost));
  }

  /**
   * Puts texts into fields as soon as these are made, where the page shows something of its own in their
   * place.
   */
  function putInEarly({ view }: Tab, { url, documents }: LeftPage, onlyBack = false): void {
    const fields = documents.get('')?.fields.filter(({ replaced }) => replaced) ?? [];
    if (fields.length > 0) view.callFirst(putBackEarly, [url, fields, onlyBack]).catch(() => {});
  }

  function goesTo(tab: Tab, place: number, maybe = false): void {
    const page = pagesOf.get(tab.id)?.past.get(place);
    if (page) putInEarly(tab, page, maybe);
  }

  /** Notes that a tab is used: the person may want whatever becomes of the page from now on. */
  function use({ id }: Tab): void {
    const present = pagesOf.get(id)?.present;
    if (present) present.returns = 0;
  }

  /** Notes that a tab has closed. What was left in it stays until nobody can have the tab back any more. */
  function close({ id }: Pick<Tab, 'id'>): void {
    const entry = pagesOf.get(id);
    if (!entry) return;
    losesPage({ id });
    entry.closed = true;
    saves.soon();
  }

  /** Notes that a tab has another document: the one before belongs to the past, with what was left in it. */
  function cameToDocument(tab: Tab, isReturning: boolean): void {
    const entry = pagesOf.get(tab.id);
    const isBlank = tab.currentUrl === BLANK_URL;
    const goesOn =
      !isBlank || (tab.discardedPage && addressOf(tab.discardedPage.url) !== entry?.present?.url);
    if (!goesOn) {
      // It only gives up its page for a while.
      losesPage(tab);
      return;
    }
    if (!entry) return;
    if (entry.present) {
      entry.past.set(entry.at, entry.present);
      // What went with a form has arrived.
      const missed = entry.sending ? undefined : missedOf(entry.present, addressOf(tab.currentUrl));
      if (missed) entry.lost = [missed];
    }
    entry.present = undefined;
    entry.sending = undefined;
    saves.soon();
    if (isBlank) return;
    entry.awaited.clear();
    entry.at = placeInHistory(tab);
    if (!isReturning) entry.past.delete(entry.at);
    // A page may go back by itself, and the next one is there before anybody hears of it.
    for (const step of [-1, 1]) goesTo(tab, entry.at + step, true);
    if (entry.lost.length === 0 && entry.past.size === 0) pagesOf.delete(tab.id);
  }

  /** Notes that a tab's page has gone on within its document, as applications do. */
  function wentOnInDocument(tab: Tab): void {
    const entry = pagesOf.get(tab.id);
    if (!entry) return;
    const [{ present, at: formerPlace }, url] = [entry, addressOf(tab.currentUrl)];
    entry.at = placeInHistory(tab);
    if (entry.at === formerPlace) {
      if (present) present.url = url;
      return;
    }
    if (present) {
      // After a restart Back loads the page of that place by itself.
      const step = { url: present.url, documents: new Map(present.documents) };
      entry.past.set(formerPlace, withSent(step, lastTaken(tab)));
      present.url = url;
    }
    const page = pastPage(entry, url);
    if (!page) return;
    // Whoever goes on from there comes to the next step of the same form, and a document may draw its fields anew,
    // without what was written there.
    const unsent = unsentOf(page);
    if (unsent) {
      entry.past.set(entry.at, unsent);
      comeBack(tab);
    } else entry.past.delete(entry.at);
  }

  /** Listens to what becomes of a tab's pages, and puts back what was left in those that it comes to again. */
  function follow(tab: Tab): void {
    // The tab has another view than before.
    losesPage(tab);
    returnStorage(tab);
    /** The site has answered with a failure. What it shows then is not the page that was left. */
    let isRefused = false;
    /** Whether a page can be written in, but waits for its last pictures. */
    let isUnfinished = false;
    let isReturning = false;
    tab.view.on('crashed', () => losesPage(tab));
    tab.view.on('pressed', () => {
      if (isUnfinished && !isRefused) comeBack(tab);
      use(tab);
      noteStorageSoon(tab);
    });
    tab.view.on('stepping', (place) => goesTo(tab, place));
    tab.view.on('navigation-started', ({ url, mainFrame, inPage, returning }) => {
      if (inPage) return;
      if (mainFrame) isReturning = returning;
      // Back may lead only a frame to its document before.
      const { present, awaited } = pagesOf.get(tab.id) ?? {};
      const place = addressOf(url);
      if (!mainFrame && returning && present?.documents.has(place)) awaited?.add(place);
    });
    tab.view.on('document-requested', ({ mainFrame, method }) => {
      if (!mainFrame) return;
      const sends = method !== 'GET';
      // Whoever sends at once what they typed is quicker than the page's news of it.
      const entry = sends ? entryOf(tab) : pagesOf.get(tab.id);
      if (!entry) return;
      entry.sending = sends ? 'begun' : undefined;
      if (sends) saves.soon();
    });
    tab.view.on('document-request-sent', () => {
      const entry = pagesOf.get(tab.id);
      if (!entry?.sending) return;
      entry.sending = 'left';
      saves.soon();
    });
    tab.view.on('committed', ({ mainFrame, httpStatus }) => {
      if (!mainFrame) return;
      isRefused = httpStatus >= 400;
      isUnfinished = false;
      cameToDocument(tab, isReturning);
    });
    // A slow script holds up the rest of a document, in which the person can write by then.
    tab.view.on('committed', ({ frame }) => {
      if (!isRefused) handOver(tab, frame, false);
    });
    tab.view.on('navigated-in-page', ({ mainFrame }) => {
      if (!mainFrame) return;
      void noteStorages([tab]);
      wentOnInDocument(tab);
    });
    for (const event of ['committed', 'navigated-in-page'] as const)
      tab.view.on(event, () => {
        const early = [...(pagesOf.get(tab.id)?.early ?? [])];
        pagesOf.get(tab.id)?.early.clear();
        for (const [place, left] of early) told(tab, place, left);
      });
    tab.view.on('embedded-went-on', () => {
      const entry = pagesOf.get(tab.id);
      if (entry?.present) entry.at = placeInHistory(tab);
      saves.soon();
    });
    // A page from before a restart gets its place only when it has loaded.
    tab.view.on('history', () => {
      const entry = pagesOf.get(tab.id);
      if (!entry) return;
      // Moved to another window, it is about to load there.
      if (tab.view.state.url === '') returnEarly(tab);
      if (tab.currentUrl === BLANK_URL) return;
      entry.at = placeInHistory(tab);
      if (!isRefused) comeBack(tab);
    });
    tab.view.on('dom-ready', ({ frame, mainFrame }) => {
      if (mainFrame) isUnfinished = true;
      if (!isRefused) handOver(tab, frame, true);
    });
    tab.view.on('loaded', ({ frame, mainFrame }) => {
      if (!mainFrame) return putBackInto(tab, frame);
      isUnfinished = false;
      void noteStorages([tab]);
      // A site that is down for a moment shows something else at that address.
      if (!isRefused) comeBack(tab);
    });
  }

  /** The tab whose page may have changed something on its site with a request. */
  function tabThatSent({ view, method, type, url }: RequestInfo): Tab | undefined {
    const mayChange = type === 'websocket' || /^(POST|PUT|PATCH|DELETE)$/.test(method);
    return view && mayChange && !isReportAddress(url) ? store.forView(view) : undefined;
  }

  async function followSending(request: RequestInfo): Promise<void> {
    const tab = tabThatSent(request);
    if (!tab) return;
    const times = sentAt.get(tab) ?? [];
    if (times.push(Date.now()) > 1) return;
    sentAt.set(tab, times);
    // Some pages send without a pause.
    await pause(NEXT_NEWS_MS);
    sentAt.delete(tab);
    // An editor may be in a frame of the page that saves it.
    for (const frame of tab.view.frames) frame.call(notePageHasSent, [times]).catch(() => {});
  }

  const lastTaken = (tab: Tab) => taken.get(tab)?.filter(({ at }) => at > Date.now() - SENT_BEFORE_MS) ?? [];

  function followSaving(request: AnsweredRequest): void {
    const { body, status } = request;
    const tab = body && status < 300 ? tabThatSent(request) : undefined;
    if (!body || !tab) return;
    taken.set(tab, [...lastTaken(tab), { body, at: Date.now() }]);
    const past = pagesOf.get(tab.id)?.past;
    for (const [at, page] of past ?? []) past?.set(at, withSent(page, [{ body }]));
    if (!tab.typedInto) return;
    for (const frame of tab.view.frames) frame.call(notePageHasSaved, [body]).catch(() => {});
  }

  /**
   * Gives a document what was left in it. The person may write on at once, so the page puts that back before
   * it takes in their first press.
   */
  function handOver(tab: Tab, frame: Frame, isListening: boolean): void {
    const url = addressOf(tab.currentUrl);
    const entry = pagesOf.get(tab.id);
    const lost = entry?.lost.find((one) => one.url === url);
    const past = entry && pastPage(entry, url);
    const page = lost ? withoutSent(lost) : past && notInUse(past);
    const left = page?.documents.get(placeOf(frame));
    if (left) frame.call(putBackWhenPressed, [byWords(left), isListening]).catch(() => {});
  }

  function comeBack(tab: Tab): void {
    const url = addressOf(tab.currentUrl);
    const entry = pagesOf.get(tab.id);
    const lost = entry?.lost.find((one) => one.url === url);
    const left = lost ?? (entry && pastPage(entry, url));
    if (!entry || !left) return;
    // The page tells anew of everything.
    entry.early.clear();
    if (lost) entry.lost = [];
    // A site may have led the tab away from it and here again, to another place.
    for (const [at, page] of entry.past) if (page === left) entry.past.delete(at);
    if (left.unanswered) {
      const { host } = new URL(url);
      const advice = 'Check whether it arrived before you send it again.';
      parts.tellPerson(`Your form on ${host} may have been sent already. ${advice}`);
    }
    const page = lost ? withoutSent(lost) : notInUse(left);
    const documents = changeFields(page, (fields) => fields.map((field) => ({ ...field, awaited: true })));
    entry.present = { url, documents, returns: (left.returns ?? 0) + 1 };
    entry.awaited = new Set(documents.keys());
    for (const frame of tab.view.frames) putBackInto(tab, frame);
  }

  function putBackInto(tab: Tab, frame: Frame): void {
    const { present, awaited } = pagesOf.get(tab.id) ?? {};
    const place = placeOf(frame);
    const left = present?.documents.get(place);
    if (left && awaited?.delete(place)) frame.call(putBackWhatWasLeft, [byWords(left)]).catch(() => {});
  }

  function told(tab: Tab, place: string, left: LeftDocument): void {
    if (isProtectedAuthenticationUrl(tab.currentUrl)) return;
    const url = addressOf(tab.currentUrl);
    const entry = entryOf(tab);
    // On a busy machine a page is at its next address for a while before the engine tells its place.
    if (entry.present && entry.present.url !== url) {
      entry.early.set(place, left);
      return;
    }
    // It hasn't got back yet what it is to tell of.
    if (entry.lost.some((lost) => lost.url === url) || entry.awaited.has(place) || pastPage(entry, url))
      return;
    if (!entry.present) entry.at = placeInHistory(tab);
    entry.present ??= { url, documents: new Map() };
    entry.present.documents.set(place, left);
    saves.soon();
  }

  async function save(): Promise<void> {
    if (!isRead) return;
    const kept = [...storages].map(([id, storage]) => ({ id, storage }));
    const [target, pages] = [file, pagesToSave()];
    await inOrder(() => write(target, pages, kept));
  }

  function pagesToSave() {
    const saved = [...pagesOf].filter(([, { incognito }]) => !incognito);
    const shown = saved.flatMap(([id, entry]) => {
      const { present, lost, past, closed } = entry;
      const places = new Map([...past].map(([at, page]) => [page, at]));
      const pages = lost.map((page) => ({ page, at: places.get(page) }));
      if (present) pages.push({ page: presentIn(entry, present), at: entry.at });
      return pages.map(({ page, at }) => ({ ...savedPage(id, withoutSent(page)), closed, at, lost: true }));
    });
    const past = saved.flatMap(([id, { past, lost, closed }]) =>
      [...past].flatMap(([at, page]) =>
        lost.includes(page) ? [] : [{ ...savedPage(id, page), closed, at }],
      ),
    );
    // Where there isn't room for all, the open tabs come first.
    return [...shown, ...past].toSorted((one, other) => Number(one.closed) - Number(other.closed));
  }

  async function write(
    target: string,
    pages: ReturnType<typeof pagesToSave>,
    kept: readonly object[],
  ): Promise<void> {
    const all = JSON.stringify(roomFor([...pages, ...kept]));
    const sealed = Buffer.from(await parts.storage().unasked.seal(all)).toString('base64');
    await writeVersionedStore(target, { sealed }, STORE);
  }

  async function read(): Promise<void> {
    if (isRead) return;
    const { pages, sealed } = await readVersionedStore(file, STORE);
    const saved = sealed
      ? parseJson((await parts.storage().unasked.open(Buffer.from(textOf(sealed), 'base64'))).text)
      : pages;
    for (const one of listOf(saved).map(membersOf)) {
      const { id, url, documents, at, lost, closed, unanswered, storage } = one;
      if (storage) {
        storages.set(textOf(id), storageFrom(storage));
        continue;
      }
      const entry = entryOf({ id: textOf(id), incognito: false });
      const found = Object.entries(membersOf(documents)).map(
        ([place, left]) => [place, leftDocumentFrom(left)] as const,
      );
      entry.closed = closed === true;
      const left = { url: textOf(url), documents: new Map(found), unanswered: unanswered === true };
      const page = notInUse(left);
      if (at === undefined || lost === true) entry.lost = [...entry.lost, page];
      if (at !== undefined) entry.past.set(Number(at), page);
    }
  }

  return Object.freeze({
    listener: {
      created: follow,
      closing: close,
      partitionUsed({ requests }) {
        requests.sent((request) => void followSending(request), MAY_SAVE);
        requests.answered(followSaving, MAY_SAVE);
      },
      navigationBegun(tab, { url }) {
        use(tab);
        const entry = pagesOf.get(tab.id);
        if (entry && url && !entry.lost.some((lost) => lost.url === addressOf(url))) entry.lost = [];
        returnEarly(tab);
      },
    },
    answerPages(ipc) {
      const isShown = ({ view }: { readonly view: Tab['view'] }) => store.forView(view)?.userVisible === true;
      ipc.on(LEFT, isShown, ({ view, frame }, left) => {
        const tab = store.forView(view);
        if (tab) told(tab, placeOf(frame), leftDocumentFrom(left));
      });
      ipc.on(MET_OTHER_TEXT, isShown, ({ view }, lost) => {
        const tab = store.forView(view);
        if (!tab) return;
        const { host } = new URL(tab.currentUrl);
        parts.tellPerson(
          lost
            ? `Another text stands on ${host} by now where you had written: “${textOf(lost)}”`
            : `A text on ${host} has changed since you wrote there. Yours was added to it: look it over before you save.`,
          Boolean(lost),
        );
      });
    },
    losesPage,
    reloads,
    reopens(tab, closedId) {
      const [left, storage] = [pagesOf.get(closedId), storages.get(closedId)];
      forget([closedId]);
      if (left) pagesOf.set(tab.id, { ...entryOf(tab), lost: left.lost, past: left.past });
      if (!storage) return;
      storages.set(tab.id, storage);
      if ('view' in tab) returnStorage(tab);
    },
    noteStorages,
    forget,
    movePast(id, places) {
      const entry = pagesOf.get(id);
      if (!entry) return;
      const former = new Map(entry.past);
      entry.past.clear();
      for (const [place, before] of places.entries()) {
        const page = former.get(before);
        if (page) entry.past.set(place, page);
      }
      entry.at = places.indexOf(entry.at);
      saves.soon();
    },
    async read() {
      // A file that can't be opened now is no reason to keep nothing from now on.
      await read().catch(logFailure);
      isRead = true;
    },
    async saved() {
      await noteStorages(store.all());
      await saves.finish();
    },
    profileMember: {
      leave: () => void saves.finish(),
      enter({ data }) {
        file = join(data, 'left-pages.json');
        isRead = false;
        pagesOf.clear();
        storages.clear();
      },
    },
  } satisfies LeftPages);
}

/** The address of a page, as the saved session has it. */
const addressOf = (url: string) => safeRestoredTabUrl(url) || url;
/** What tells a document from the others of its tab. The page's own needs no address: it is the tab's. */
const placeOf = ({ parent, url }: Frame) => (parent ? addressOf(url) : '');

const placeInHistory = ({ view }: Tab) => view.state.history.current;

/**
 * What was left in the page to which the tab has gone back, if nothing else was opened in its place since.
 */
function pastPage({ past, at }: TabPages, url: string): LeftPage | undefined {
  const page = past.get(at);
  return page?.url === url ? page : undefined;
}

/**
 * The page with what was sent from it. Until the site has answered, that may be all that there is of a
 * letter.
 */
function presentIn({ sending }: TabPages, page: LeftPage): LeftPage {
  if (!sending) return page;
  const documents = changeFields(page, (fields) => fields.map((field) => ({ ...field, sent: false })));
  return { url: page.url, documents, unanswered: sending === 'left' };
}

function savedPage(id: string, { url, documents, unanswered }: LeftPage) {
  return { id, url, documents: Object.fromEntries(documents), unanswered };
}

/** As much of what is to be saved as there is room for. */
function roomFor<Saved extends object>(all: readonly Saved[]): readonly Saved[] {
  let room = MOST_LETTERS;
  return all.filter((one) => {
    room -= JSON.stringify(one).length;
    return room > 0;
  });
}
