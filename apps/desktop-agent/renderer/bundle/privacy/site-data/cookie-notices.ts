// What the Cookie Agent has to say about the site in front: on the site information button, and in a card under it.
import type { PageMethods } from '#shared/contracts/host.ts';
import { createEpoch } from '#shared/epoch.ts';
import type {
  CookieCard,
  CookieCardAnchor,
  CookieSiteState,
  PrivacyContract,
  SiteNotice,
} from '#shared/privacy/contract.ts';
import { isWithinDomain } from '#shared/web/web-url.ts';
import { siteInsightText, siteProtectionNoticeText } from './site-data-texts.ts';

type Events = PrivacyContract['events'];

const GENERAL_HINT = 'View cookies, stored data, and tracking requests for this site.';

export interface CookieNoticeState {
  readonly cookies: CookieSiteState;
  /** The page failed in a way that blocked cookies may cause. */
  readonly cookieNotice: boolean;
  readonly privacyHint: string;
  /** For screen readers. */
  readonly announcement: string;
}

export const NO_COOKIE_NOTICES: CookieNoticeState = Object.freeze({
  cookies: 'off',
  cookieNotice: false,
  privacyHint: '',
  announcement: '',
});

export type CookieNotices = ReturnType<typeof createCookieNotices>;

export function createCookieNotices(parts: {
  readonly host: PageMethods;
  readonly patch: (change: Partial<CookieNoticeState>) => void;
  readonly anchor: () => CookieCardAnchor | undefined;
  /** `host` is empty without a website; `isBusy` while the menu is open. */
  readonly site: () => { readonly tabId: string; readonly host: string; readonly isBusy: boolean };
}) {
  const { host, patch, site } = parts;
  const pages = createEpoch();
  let hintTimer: ReturnType<typeof setTimeout> | undefined;
  let isCardShowing = false;

  /** The host's answer, unless it failed or another page is in front by now. */
  async function forThisPage<Answer>(asked: Promise<Answer> | undefined): Promise<Answer | undefined> {
    const isCurrent = pages.watch();
    const answer = await asked?.catch(() => undefined);
    return isCurrent() ? answer : undefined;
  }

  function isAboutThisPage(notice: SiteNotice): boolean {
    const { tabId, host: shown } = site();
    const isSameSite = isWithinDomain(shown, notice.site) || isWithinDomain(notice.site, shown);
    return notice.tabId === tabId && shown !== '' && isSameSite;
  }

  function setHint(text: string, expiresAt: number): void {
    clearTimeout(hintTimer);
    const left = expiresAt - Date.now();
    patch({ privacyHint: left > 0 ? text : '' });
    if (left > 0) hintTimer = setTimeout(() => patch({ privacyHint: '' }), left);
  }

  function hideCard(): void {
    if (isCardShowing) host.hideCookieToast?.({ immediate: true }).catch(() => {});
    isCardShowing = false;
  }

  function leavePage(): void {
    pages.begin();
    hideCard();
    setHint('', 0);
  }

  async function read(): Promise<{ readonly state: CookieSiteState } | undefined> {
    const answer = await forThisPage(host.getCookieSiteState?.(site().host));
    if (!answer) return undefined;
    setHint(GENERAL_HINT, answer.insightExpiresAt);
    patch({ cookies: answer.state, ...(answer.state !== 'blocked' && { cookieNotice: false }) });
    return answer;
  }

  async function allow(allowed: boolean): Promise<void> {
    const answer = await forThisPage(host.allowCookiesForSite?.(site().host, allowed));
    if (answer?.ok)
      patch(allowed ? { cookies: 'allowed', cookieNotice: false } : { cookies: answer.state ?? 'blocked' });
  }

  async function showCard(card: CookieCard, announcement = `${card.title}. ${card.detail}.`): Promise<void> {
    if (site().isBusy) return;
    const isCurrent = pages.watch();
    const shown = await host
      .showCookieToast?.({ ...card, tabId: site().tabId, anchor: parts.anchor() })
      .catch(() => undefined);
    if (!shown?.ok) return;
    isCardShowing = true;
    if (isCurrent() && !site().isBusy) patch({ announcement });
    else hideCard();
  }

  async function protectionNotice(notice: Events['protectionNotice']): Promise<void> {
    const card = siteProtectionNoticeText(notice);
    if (card && isAboutThisPage(notice)) await showCard(card);
  }

  function siteInsight(insight: Events['siteInsight']): void {
    const text = siteInsightText(insight);
    if (text && isAboutThisPage(insight) && !site().isBusy)
      setHint(`${text.title}. ${text.detail}`, insight.insightExpiresAt);
  }

  async function cookieBreakage(failure: Events['cookieBreakage']): Promise<void> {
    if (!['navigation_denied', 'redirect_loop'].includes(failure.reason) || !isAboutThisPage(failure)) return;
    const answer = await forThisPage(host.getCookieSiteState?.(site().host));
    if (answer?.state === 'blocked') patch({ cookies: 'blocked', cookieNotice: true });
  }

  return Object.freeze({
    read,
    allow,
    showCard,
    hideCard,
    leavePage,
    protectionNotice,
    siteInsight,
    cookieBreakage,
  });
}
