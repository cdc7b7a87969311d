// Cancels the requests of protected pages to trackers, and takes tracking cookies out of all others, both ways. Every
// decision is made at once, from memory.
import type { CookieBreakage } from '#shared/privacy/contract.ts';
import { isSameSite } from '#shared/web/registrable-site.ts';
import type {
  CompletedRequest,
  FailedRequest,
  HeaderList,
  IncomingResponse,
  OutgoingRequest,
  PageView,
  RequestChange,
  RequestInfo,
} from '#shell/types/index.ts';
import type { CookieDecisions } from '../cookies/cookie-controls.ts';
import { hostOf, type TrackerCounts } from '../insight/tracker-counts.ts';
import type { JourneyRequests } from '../sign-in/journeys.ts';
import { classifyCookie, isTrackingRole } from './cookie-roles.ts';
import { cookieName, isExpiring } from './cookie-traits.ts';
import type { Embeds } from './embeds.ts';
import { classifyTracker } from './tracker-hosts.ts';

const OPT_OUT: HeaderList = [
  ['Sec-GPC', '1'],
  ['DNT', '1'],
];

export interface RequestBlockingParts {
  readonly controls: Pick<CookieDecisions, 'cookiesAllowedFor' | 'protectionLevel'>;
  readonly journeys: JourneyRequests;
  readonly trackers: TrackerCounts;
  readonly embeds: Embeds;
  /** A tab with a website. */
  readonly isBrowsablePage: (view: PageView) => boolean;
  readonly onSuspectedBreakage: (view: PageView, site: string, reason: CookieBreakage) => void;
}

/** The hooks of one partition, for as long as cookies are blocked. */
export function createRequestBlocking(parts: RequestBlockingParts) {
  const { controls, journeys, trackers, embeds } = parts;
  /** Documents that have been answered but not shown yet: their first requests may come before we hear of them. */
  const arriving = new WeakMap<PageView, string>();
  /** Navigations of which the site itself did not get or keep all of its cookies. */
  const stripped = new WeakMap<PageView, { readonly site: string; readonly requestId: number }>();

  /** The host of the page that caused the request; empty for what is no browsing. */
  function pageHostOf({ view, url, type }: RequestInfo): string {
    if (!view || view.state.closed || !parts.isBrowsablePage(view)) return '';
    if (type === 'main-frame') return hostOf(url);
    const page = (view.state.loading && arriving.get(view)) || view.state.url;
    return hostOf(page) || hostOf(url);
  }

  const isBlocked = (request: RequestInfo, pageHost: string) =>
    pageHost !== '' && !journeys.protectsRequest(request) && !controls.cookiesAllowedFor(pageHost);

  function noteEmbed({ view, url, type }: RequestInfo, pageHost: string): void {
    if (!view || !pageHost) return;
    if (type === 'main-frame') embeds.forget(view);
    else embeds.note(view, pageHost, hostOf(url));
  }

  /** Tells of a request's cookies whether they may travel. */
  function cookieRule(host: string, pageHost: string): (name: string) => boolean {
    const isThirdParty = !isSameSite(host, pageHost);
    if (isThirdParty && (controls.protectionLevel() === 'strict' || classifyTracker(host)))
      return () => false;
    return (name) => !isTrackingRole(classifyCookie({ name, domain: host }, pageHost));
  }

  function beforeSend(request: OutgoingRequest): RequestChange | Promise<RequestChange> {
    const restored = journeys.prepare(request);
    return restored ? restored.then(() => judge(request)) : judge(request);
  }

  function judge(request: OutgoingRequest): RequestChange {
    const pageHost = pageHostOf(request);
    noteEmbed(request, pageHost);
    const block = isBlocked(request, pageHost);
    const strict = controls.protectionLevel() === 'strict';
    if (trackers.observeRequest(request, { block, strict, pageHost })) return { cancel: true };
    if (!block) return undefined;

    const kept = withoutCookies(request.headers, cookieRule(hostOf(request.url), pageHost));
    if (request.type === 'main-frame' && request.view) {
      if (stripped.get(request.view)?.requestId !== request.id) stripped.delete(request.view);
      if (kept) noteStripped(request, pageHost);
    }
    const headers = (kept ?? request.headers).filter(([name]) => !/^(sec-gpc|dnt)$/i.test(name));
    return { headers: [...headers, ...OPT_OUT] };
  }

  function headersReceived({ view, url, status }: IncomingResponse): undefined {
    const isRedirect = status >= 300 && status < 400;
    if (view && !isRedirect) arriving.set(view, url);
  }

  /** Gives the cookies that must not stay. */
  function cookiesReceived(response: RequestInfo, setCookies: readonly string[]): readonly string[] {
    const pageHost = pageHostOf(response);
    if (!isBlocked(response, pageHost)) return [];
    const mayStay = cookieRule(hostOf(response.url), pageHost);
    const unwanted = setCookies.filter((value) => !isExpiring(value) && !mayStay(cookieName(value)));
    // A cookie that is withheld and then forgotten must stay forgotten when the others come back.
    journeys.deferHeaders(
      response,
      setCookies.filter((value) => unwanted.includes(value) || isExpiring(value)),
    );
    if (unwanted.length > 0 && response.type === 'main-frame') noteStripped(response, pageHost);
    return unwanted;
  }

  function noteStripped({ view, id }: RequestInfo, site: string): void {
    if (view) stripped.set(view, { site, requestId: id });
  }

  /** Notes how a request ended. Only a navigation that had cookies withheld and then was refused tells of breakage. */
  function settle(request: RequestInfo, reason: CookieBreakage | undefined): void {
    const { view, id, url } = request;
    const evidence = view && stripped.get(view);
    if (!view || evidence?.requestId !== id) return;
    stripped.delete(view);
    if (reason && isBlocked(request, pageHostOf(request)) && isSameSite(hostOf(url), evidence.site))
      parts.onSuspectedBreakage(view, evidence.site, reason);
  }

  return Object.freeze({
    beforeSend,
    headersReceived,
    cookiesReceived,
    completed: (request: CompletedRequest) =>
      settle(request, [401, 403].includes(request.status) ? 'navigation_denied' : undefined),
    failed: (request: FailedRequest) =>
      settle(request, request.error === 'net::ERR_TOO_MANY_REDIRECTS' ? 'redirect_loop' : undefined),
  });
}

/** The headers with those cookies that are kept, or undefined when all are. */
function withoutCookies(headers: HeaderList, isKept: (name: string) => boolean): HeaderList | undefined {
  const isCookie = (name: string) => name.toLowerCase() === 'cookie';
  const cookies = headers
    .filter(([name]) => isCookie(name))
    .flatMap(([, value]) => value.split(';'))
    .map((pair) => pair.trim())
    .filter(Boolean);
  const kept = cookies.filter((pair) => isKept(cookieName(pair)));
  if (kept.length === cookies.length) return undefined;
  const others = headers.filter(([name]) => !isCookie(name));
  return kept.length > 0 ? [...others, ['Cookie', kept.join('; ')]] : others;
}
