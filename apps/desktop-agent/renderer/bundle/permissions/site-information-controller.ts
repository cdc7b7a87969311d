// What the site information popover shows and does: the site's settings, and its questions for permission in turn.
import type { PageMethods } from '#shared/contracts/host.ts';
import { createEpoch } from '#shared/epoch.ts';
import type {
  PermissionQuestion,
  PermissionsContract,
  SitePermissionEntry,
} from '#shared/permissions/contract.ts';
import { type Decision, isSavedDecision, type PromptDecision } from '#shared/permissions/decisions.ts';
import type { CookieCardAnchor } from '#shared/privacy/contract.ts';
import { isSecureWebOrigin, parseWebUrl } from '#shared/web/web-url.ts';
import type { ShownPage } from '../../contracts/tabs/pages/operations.ts';
import {
  CLOSED_SITE_DATA,
  type CookieNoticeState,
  createCookieNotices,
  createSiteData,
  NO_COOKIE_NOTICES,
  NO_SITE_DATA,
  type SiteDataState,
} from '../privacy/contract.ts';

export interface SiteInformationState extends CookieNoticeState, SiteDataState {
  /** Of the website in front; empty without one, which hides the button. */
  readonly origin: string;
  readonly open: boolean;
  /** The question that the menu shows in place of the settings. */
  readonly prompt: PermissionQuestion | undefined;
  /** Of notifications. */
  readonly permission: Decision;
  readonly supported: boolean;
  readonly location: Decision;
  readonly permissions: readonly SitePermissionEntry[];
}

export const NO_SITE: SiteInformationState = Object.freeze({
  ...NO_COOKIE_NOTICES,
  ...NO_SITE_DATA,
  origin: '',
  open: false,
  prompt: undefined,
  permission: 'default',
  supported: true,
  location: 'default',
  permissions: [],
});

export type SiteInformationController = ReturnType<typeof createSiteInformationController>;

export function createSiteInformationController(options: {
  readonly orvanBrowser: PageMethods;
  /** Draws before it returns, so that the focus can move right after. */
  readonly render: (state: SiteInformationState) => void;
  /** The choice with this decision, else the button. */
  readonly focus: (decision?: Decision) => void;
  readonly anchor: () => CookieCardAnchor | undefined;
  /** The person is choosing where to go, from a list in the place of the questions. These wait for `showNext`. */
  readonly isChoosing?: (() => boolean) | undefined;
}) {
  const { orvanBrowser: host, render, focus } = options;
  const readings = createEpoch();
  const menus = createEpoch();
  let state = NO_SITE;
  let page: ShownPage = { url: '', tabId: '', incognito: false, websiteDocument: true };
  let waiting: PermissionQuestion[] = [];

  function patch(change: Partial<SiteInformationState>): void {
    state = { ...state, ...change };
    render(state);
  }

  const cookies = createCookieNotices({
    host,
    patch,
    anchor: options.anchor,
    site: () => ({ tabId: page.tabId, host: parseWebUrl(state.origin)?.hostname ?? '', isBusy: state.open }),
  });

  const data = createSiteData({
    host,
    patch,
    cookies,
    state: () => state,
    site: () => ({ tabId: page.tabId, origin: state.origin, isOpen: state.open && !state.prompt }),
    closeMenu: () => close({ focusTrigger: true }),
  });

  function setPage(next: ShownPage): void {
    const origin = (next.websiteDocument && parseWebUrl(next.url)?.origin) || '';
    const isOtherSite = origin !== state.origin || next.incognito !== page.incognito;
    const isOtherTab = next.tabId !== page.tabId;
    page = next;
    if (!isOtherSite && !isOtherTab) return;
    cookies.leavePage();
    data.reset();
    // The host takes an answer only for the tab in front: given over another one of the site, it would be lost.
    const isLeft = (question: PermissionQuestion) =>
      isOtherSite || Boolean(next.tabId && question.tabId && question.tabId !== next.tabId);
    dismissWaiting(isLeft);
    if (!state.prompt || isLeft(state.prompt)) close();
    patch({ privacy: undefined });
    if (isOtherSite)
      patch({ ...NO_SITE, origin, ...(next.incognito && { permission: 'denied', supported: false }) });
    void readSettings();
  }

  async function readSettings(): Promise<void> {
    const isCurrent = readings.begin();
    const { origin } = state;
    if (!origin) return;
    const [notifications, location, others] = await Promise.all([
      host.getBrowserNotificationPermission?.(origin).catch(noAnswer),
      host.getBrowserLocationPermission?.(origin).catch(noAnswer),
      host.getBrowserSitePermissions?.(origin).catch(noAnswer),
      cookies.read(),
    ]);
    if (!isCurrent()) return;
    patch({
      ...(notifications?.ok && { permission: notifications.permission, supported: notifications.supported }),
      ...(location?.ok && { location: location.permission }),
      ...(others?.permissions && { permissions: others.permissions }),
    });
  }

  async function open(): Promise<void> {
    if (state.open || !state.origin) return;
    const isCurrent = menus.begin();
    const wantsData = state.privacyHint !== '';
    cookies.hideCard();
    // Another tab or window may have changed them.
    await readSettings();
    if (!isCurrent()) return;
    patch({ ...CLOSED_SITE_DATA, open: true });
    focus(state.permission);
    if (wantsData) void data.showView('data');
    else void data.opened();
  }

  async function openData(): Promise<void> {
    await open();
    void data.showView('data');
  }

  /** Closes the menu; `decision` is the answer to the question that it shows. */
  function close({ decision = 'default' as PromptDecision, focusTrigger = false } = {}): void {
    menus.begin();
    if (!state.open) return;
    data.reset();
    if (state.prompt) respond(state.prompt, decision);
    patch({ ...CLOSED_SITE_DATA, open: false, prompt: undefined });
    if (focusTrigger) focus();
    showNext();
  }

  function respond({ requestId, permission, origin }: PermissionQuestion, decision: PromptDecision): void {
    // Cookies are blocked by us, so no page waits for this answer.
    if (permission !== 'cookies') host.respondNotificationPermission?.(requestId, decision).catch(noAnswer);
    else if (decision === 'granted' && origin === state.origin) void cookies.allow(true);
  }

  function dismissWaiting(isLeft: (question: PermissionQuestion) => boolean = () => true): void {
    const left = waiting.filter(isLeft);
    waiting = waiting.filter((question) => !isLeft(question));
    for (const question of left) respond(question, 'default');
  }

  function showNext(): void {
    const prompt = state.prompt || options.isChoosing?.() ? undefined : waiting.shift();
    if (!prompt) return;
    menus.begin();
    patch({ open: true, prompt });
  }

  function request(asked: PermissionsContract['events']['notificationPermissionRequest']): void {
    const isSame = (question?: PermissionQuestion) => question?.requestId === asked.requestId;
    cookies.hideCard();
    if ('cancelled' in asked) {
      waiting = waiting.filter((question) => !isSame(question));
      if (isSame(state.prompt)) close();
    } else if (isSecureWebOrigin(asked.origin) && ![state.prompt, ...waiting].some(isSame)) {
      waiting.push(asked);
      showNext();
    }
  }

  /** `row`: `notifications`, `geolocation`, `cookies` or a capability's id. */
  async function choose(row: string, decision: Decision): Promise<void> {
    const isCurrent = menus.watch();
    await change(row, decision)?.catch(noAnswer);
    if (isCurrent()) close({ focusTrigger: true });
  }

  function change(row: string, decision: Decision): Promise<unknown> | undefined {
    const { origin } = state;
    if (row === 'cookies')
      return isSavedDecision(decision) ? cookies.allow(decision === 'granted') : undefined;
    if (row === 'notifications') return host.setBrowserNotificationPermission?.(origin, decision);
    if (row === 'geolocation') return host.setBrowserLocationPermission?.(origin, decision);
    return host.setBrowserSitePermission?.(origin, row, decision);
  }

  function dispose(): void {
    readings.begin();
    cookies.leavePage();
    dismissWaiting();
    close();
  }

  return Object.freeze({
    setPage,
    request,
    showNext,
    choose,
    close,
    dispose,
    cookies,
    data,
    toggle: () => (state.open ? close() : void open()),
    toastAction({ id, tabId }: { id: string; tabId: string }) {
      if (tabId !== page.tabId || !state.origin) return;
      if (id === 'details') void openData();
      if (id === 'enable') void data.enableFromCard();
    },
    isOpen: () => state.open,
    getState: () => state,
  });
}

const noAnswer = () => undefined;
