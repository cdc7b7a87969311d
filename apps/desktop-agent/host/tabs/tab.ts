// The host's record of a tab, and the rules that need nothing but the record.
import { type EveryMember, textOf } from '#shared/checks.ts';
import { BLANK_URL } from '#shared/tabs/addresses.ts';
import {
  BACKGROUND_RETENTION_VALUES,
  type BackgroundRetention,
  type ClosedTabSnapshot,
  type PageHistory,
  type ReturningPage,
  type SavedAppLaunch,
  type TabBelonging,
} from '#shared/tabs/pages.ts';
import type { TabOwnershipOptions } from '#shared/tabs/requests.ts';
import { hasUserInfo, parseWebUrl } from '#shared/web/web-url.ts';
import type { PageView, ShellWindow } from '#shell/types/index.ts';
import type { InternalDocument } from './internal/internal-documents.ts';
import type { LoadState } from './load/load-state.ts';
import { localFileName } from './local-files.ts';

const LONGEST_SPACE_ID = 120;
const LONGEST_NAME = 240;

/** Whose a tab is, and where it is listed. */
export interface TabOwnership {
  /** False for the spare view and for pages that an agent opened for itself: no strip lists them. */
  userVisible: boolean;
  /** Minimized, but with its page kept alive. */
  minimized: boolean;
  /** Opened blank, for typing an address. */
  addressEntry: boolean;
  readonly incognito: boolean;
  readonly partition: string;
  openerId: string | null;
  spaceId: string | null;
  launchContextSpaceId: string | null;
  backgroundRetention: BackgroundRetention | null;
  /** A task owns one tab at most: change it with `assignBrowserViewTaskOwner`. */
  taskOwnerId: string | null;
  savedAppLaunch: boolean;
  savedAppId?: string | undefined;
  savedAppAccountId?: string | undefined;
}

/** A destination that a tab keeps while its view is blank, and loads when it is shown. */
export interface RetainedPage extends ReturningPage {
  readonly url: string;
  readonly title: string;
  readonly faviconUrl: string;
}

export interface TabMetadata extends TabOwnership {
  internalDocument: InternalDocument | null;
  /** Shown in place of the engine's address and title, for internal documents and source views. Else empty. */
  displayUrl: string;
  displayTitle: string;
  /** The page whose source the tab shows. */
  sourceDocumentUrl: string;
  discardedPage: RetainedPage | null;
  /** It is being unloaded to save memory. */
  discarding: boolean;
  /** The retained page has never been loaded in this view. */
  deferredLoad: boolean;
  minimizing: boolean;
  faviconUrl: string;
  /** The site that the icon came from; it stays the tab's until another page brings its own. */
  faviconSiteKey: string;
  /** Where the host has sent the tab, until a document has come. */
  pendingUrl: string;
  /** The address that the tab had before it gave up its page, until that is back: no new visit. */
  returningTo: string;
  /** The title that it had then, while the page loads and has none yet. */
  returningTitle: string;
  /** Of the main frame's latest navigation, whoever began it. */
  navigationUrl: string;
  /** Counts the navigations that the host began. */
  navigationGeneration: number;
  lastLoadError: { readonly code: number; readonly description: string } | null;
  lastActivatedAt: number;
  /** Presented in its window since the UI last had the tab area; another tab may have taken its place meanwhile. */
  attached: boolean;
  /** Settles when the window shows this tab, which the UI was asked to select, or another one in its place. */
  arrival: PromiseWithResolvers<void> | null;
  /** Counts the documents of the main frame. */
  resourceDocumentEpoch: number;
  /** Typed into the address box for it, and not opened. */
  typedAddress: string;
  /** The page tells that the person has begun to write in it. */
  typedInto: boolean;
  /** When it was about to be left it told that a text of the person's goes with it. */
  losesText: boolean;
  /** The document was granted camera, microphone or screen. */
  resourceCaptureRequested: boolean;
  /** Its downloads that are under way. */
  resourceDownloads: number;
  /** The window that its page fills while it is in full screen. */
  htmlFullscreenWindow: ShellWindow | null;
}

/**
 * A tab with a page. The record lives as long as its view: a tab that gets another view gets another record under the
 * same id, so whoever waited asks `isLive(tab)` afterwards.
 */
export interface Tab extends TabMetadata {
  readonly id: string;
  readonly view: PageView;
  readonly loadState: LoadState;
  /** The address of its document. Use it in place of the view's, which differs for blank pages and local files. */
  readonly currentUrl: string;
  /** Use it in place of the view's, too, and for the same reason. */
  readonly history: PageHistory;
  /** The page is what the site answered to a form that was sent: loading it again sends the form again. */
  readonly answersForm: boolean;
}

/** A tab without a page: a minimized one that has given it up, or one that is `waiting` for it. */
export interface MinimizedTabRecord extends RetainedPage {
  readonly id: string;
  readonly incognito: boolean;
  /** Only a private tab must come back into its own. */
  readonly partition?: string | undefined;
  spaceId: string | null;
  launchContextSpaceId: string | null;
  readonly backgroundRetention: BackgroundRetention | null;
  taskOwnerId: string | null;
  readonly savedAppLaunch: boolean;
  readonly savedAppId?: string | undefined;
  readonly savedAppAccountId?: string | undefined;
  readonly lastActivatedAt: number;
  readonly typedAddress?: string | undefined;
  /** It has come back from the saved session, is listed like any tab, and will be this when its view has been made. */
  readonly waiting?: { readonly minimized: boolean; readonly deferred: boolean };
}

export interface TabCreationOptions extends TabOwnershipOptions {
  readonly userVisible?: boolean | undefined;
  readonly minimized?: boolean | undefined;
  readonly addressEntry?: boolean | undefined;
}

export const spaceIdFrom = (value: unknown) => shortText(value, LONGEST_SPACE_ID) || null;
export const taskOwnerIdFrom = (value: unknown) => shortText(value) || null;

export function shortText(value: unknown, longest = LONGEST_NAME): string {
  return textOf(value).trim().slice(0, longest);
}

export function backgroundRetentionFrom(value: unknown): BackgroundRetention | null {
  return BACKGROUND_RETENTION_VALUES.find((retention) => retention === value) ?? null;
}

/** The ownership of a new tab, or of a spare view that becomes one. */
export function browserPageCreationMetadata(
  options: TabCreationOptions,
  { incognito, partition }: Pick<TabOwnership, 'incognito' | 'partition'>,
): TabOwnership {
  const savedAppLaunch = !incognito && options.savedAppLaunch === true;
  const savedAppId = (savedAppLaunch && shortText(options.savedAppId)) || undefined;
  return {
    userVisible: options.userVisible === true,
    minimized: options.minimized === true,
    addressEntry: options.addressEntry === true,
    incognito,
    partition,
    openerId: options.openerId || null,
    spaceId: incognito ? null : spaceIdFrom(options.spaceId),
    launchContextSpaceId: incognito ? null : spaceIdFrom(options.launchContextSpaceId),
    backgroundRetention: backgroundRetentionFrom(options.backgroundRetention),
    taskOwnerId: taskOwnerIdFrom(options.taskOwnerId),
    savedAppLaunch,
    savedAppId,
    savedAppAccountId: (savedAppId && shortText(options.savedAppAccountId)) || undefined,
  };
}

export function belongingOf({ spaceId, launchContextSpaceId, taskOwnerId }: TabBelonging): TabBelonging {
  return { spaceId, launchContextSpaceId, taskOwnerId };
}

/** The members that name a tab's saved app, without those that it doesn't have. */
export function savedAppOf(tab: Pick<TabOwnership, keyof SavedAppLaunch>): SavedAppLaunch {
  const { savedAppLaunch, savedAppId, savedAppAccountId } = tab;
  return {
    savedAppLaunch,
    ...(savedAppId && { savedAppId }),
    ...(savedAppAccountId && { savedAppAccountId }),
  };
}

export function isSavedAppPage(tab: Pick<TabOwnership, 'savedAppLaunch' | 'savedAppId'>): boolean {
  return tab.savedAppLaunch || Boolean(tab.savedAppId);
}

/** Whether a tab is minimized. A record may be that of one in the strip that waits for its page. */
export function isMinimized(tab: Tab | MinimizedTabRecord): boolean {
  return 'view' in tab ? tab.minimized : (tab.waiting?.minimized ?? true);
}

export function minimizedPageRecord(
  tab: Omit<MinimizedTabRecord, 'url' | 'title' | keyof ReturningPage>,
  { url, title = '', answersForm = false, history }: KeptPage,
): MinimizedTabRecord {
  const { id, faviconUrl, incognito, partition, backgroundRetention, lastActivatedAt } = tab;
  return {
    id,
    url,
    title: shortText(title) || 'Open page',
    answersForm,
    history,
    faviconUrl,
    incognito,
    partition,
    backgroundRetention,
    lastActivatedAt,
    ...belongingOf(tab),
    taskOwnerId: null,
    ...savedAppOf(tab),
  } satisfies EveryMember<Omit<MinimizedTabRecord, keyof SavedAppLaunch | 'waiting' | 'typedAddress'>>;
}

export function browserPageTitle(tab: Tab): string {
  const { title } = tab.view.state;
  return (
    tab.displayTitle ||
    tab.discardedPage?.title ||
    (title.startsWith(BLANK_URL) ? '' : title) ||
    tab.returningTitle ||
    untitledPageName(tab.pendingUrl || tab.currentUrl)
  );
}

/** What a page without a title is called: a document by its file, any other page by its site. */
export function untitledPageName(address: string): string {
  const url = parseWebUrl(address);
  return (url ? pdfName(url) || url.hostname : localFileName(address)) || 'New tab';
}

/** The file name of a web document, which has no title of its own; the empty text for any other page. */
export function pdfName({ pathname }: URL): string {
  const name = pathname.slice(pathname.lastIndexOf('/') + 1);
  if (!/.\.pdf$/i.test(name)) return '';
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}

/** The address that the host asked for while it is really on its way, else the empty text. */
export function pendingNavigationUrl(tab: Tab): string {
  return tab.lastLoadError ? '' : tab.pendingUrl;
}

/** Where the tab is, or is going. */
export function browserPageDestination(tab: Tab): string {
  return (
    tab.discardedPage?.url ||
    tab.loadState.recoveryDestination() ||
    pendingNavigationUrl(tab) ||
    tab.currentUrl
  );
}

/** The address that a tab comes back to after it was saved, minimized or closed. */
export function keptUrl(tab: Tab | MinimizedTabRecord): string {
  if (!('view' in tab)) return tab.url;
  const { internalDocument, discardedPage, pendingUrl, currentUrl } = tab;
  return internalDocument?.displayUrl || discardedPage?.url || pendingUrl || currentUrl;
}

type KeptPage = ReturningPage & { readonly url: string; readonly title?: string | undefined };

/** The page that a tab comes back to. */
export function keptPageOf(tab: Tab) {
  const { internalDocument, discardedPage, pendingUrl, view } = tab;
  const url = keptUrl(tab);
  if (internalDocument) return { url, title: tab.displayTitle, answersForm: false };
  if (discardedPage) return { ...discardedPage, answersForm: discardedPage.answersForm === true };
  const title = view.state.title || tab.returningTitle;
  const { entries, current } = pendingUrl ? historyAt(url, tab.history) : historyOfShown(url, tab.history);
  // The history may not know the page yet, and has it without the title that came later.
  const answersForm = tab.answersForm && !pendingUrl;
  const shown = { ...(title && { title }), ...(answersForm && { answersForm }) };
  const named = entries.map((entry, index) => (index === current ? { ...entry, ...shown } : entry));
  return {
    url,
    title,
    answersForm,
    history: { entries: named, current },
  };
}

/**
 * The history with the address that the page has now. One that changes its address all the time is always a
 * moment ahead of its history, and leaves no entries behind.
 */
function historyOfShown(url: string, history: PageHistory): PageHistory {
  const { entries, current } = history;
  const shown = entries[current];
  if (!shown || [shown.url, BLANK_URL].includes(url)) return historyAt(url, history);
  return { entries: entries.with(current, { url, title: '' }), current };
}

/** The history with this page as its current entry, which may be on its way there. */
export function historyAt(url: string, { entries, current }: PageHistory): PageHistory {
  if (entries[current]?.url === url) return { entries, current };
  const left = entries.slice(0, current + 1);
  return { entries: [...left, { url, title: '' }], current: left.length };
}

/** Makes a blank tab keep a destination until it is shown. False, changing nothing, unless it is a plain web address. */
export function deferBrowserPageNavigation(tab: TabMetadata, address: string, title?: string): boolean {
  const url = parseWebUrl(address);
  if (!url || hasUserInfo(url)) return false;
  tab.discardedPage = { url: url.href, title: shortText(title) || url.hostname, faviconUrl: tab.faviconUrl };
  tab.deferredLoad = true;
  tab.pendingUrl = '';
  return true;
}

export function takeRetainedBrowserPage(tab: TabMetadata): RetainedPage | null {
  const retained = tab.discardedPage;
  tab.discardedPage = null;
  tab.deferredLoad = false;
  tab.discarding = false;
  return retained;
}

export function closedBrowserPageSnapshot(tab: Tab | MinimizedTabRecord): ClosedTabSnapshot {
  const { url, title, answersForm, history } = 'view' in tab ? keptPageOf(tab) : tab;
  return {
    url,
    title: title || untitledPageName(url),
    returning: { answersForm, history, tabId: tab.id },
    backgroundRetention: tab.backgroundRetention,
    ...belongingOf(tab),
    ...savedAppOf(tab),
  };
}

/** Whether a tab may go into a window of its own. A private task is saved nowhere, so no other window could load it. */
export function browserPageDetachDisposition(tab: TabOwnership): 'unavailable' | 'task-owned' | 'detach' {
  if (!tab.userVisible) return 'unavailable';
  return tab.incognito && tab.taskOwnerId ? 'task-owned' : 'detach';
}

/** Whether a page may fill the screen. A task's never does: it would hide the task. */
export function browserPageAllowsHtmlFullscreen(tab: TabOwnership): boolean {
  return tab.taskOwnerId === null;
}
