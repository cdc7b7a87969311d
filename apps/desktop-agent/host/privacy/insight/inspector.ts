// What a page stores and which trackers it has reached. It looks only when asked, and changes nothing but the data of a
// site that the person wants cleared.
import type {
  CookieRole,
  PrivacyInspection,
  SitePrivacyDetail,
  StorageCounts,
  StoredCookie,
} from '#shared/privacy/contract.ts';
import { registrableSite } from '#shared/web/registrable-site.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { Cookie, PageView, Partition } from '#shell/types/index.ts';
import { classifyCookie, isTrackingRole } from '../trackers/cookie-roles.ts';
import {
  cookieAddress,
  cookieAppliesToHost,
  cookieHost,
  traitsFromCookie,
} from '../trackers/cookie-traits.ts';
import { countStorage, emptySessionStorage } from './storage.in-page.ts';
import { hostOf, type TrackerCounts } from './tracker-counts.ts';

const MAX_COOKIES = 300;
const STORAGE_TIMEOUT_MS = 1_500;

const NO_STORAGE: StorageCounts = Object.freeze({
  localStorage: null,
  sessionStorage: null,
  indexedDb: null,
  cacheStorage: null,
  serviceWorkers: null,
});

type Refused = { readonly ok: false; readonly cancelled?: true };
const REFUSED: Refused = Object.freeze({ ok: false });
const CANCELLED: Refused = Object.freeze({ ok: false, cancelled: true });

export interface PrivacyInspector {
  /**
   * Refused for a page without a website, and for one that went elsewhere while it was read. A glance is for pages about
   * which nobody has asked.
   */
  inspect(
    view: PageView,
    detail?: SitePrivacyDetail | 'glance',
  ): Promise<PrivacyInspection | { readonly ok: false }>;
  /** Removes what the approved origin keeps. Whether anything remains must be measured afterwards. */
  clearSiteData(view: PageView, origin: string): Promise<{ readonly ok: true } | Refused>;
}

export function createPrivacyInspector({
  trackers,
  partitionOf,
  isProtectedDocument,
}: {
  readonly trackers: Pick<TrackerCounts, 'of'>;
  readonly partitionOf: (view: PageView) => Partition;
  /** A sign-in: no script of ours runs there. */
  readonly isProtectedDocument: (view: PageView, url: string) => boolean;
}): PrivacyInspector {
  /** Null when the cookies can't be read. */
  async function siteCookies(view: PageView, host: string): Promise<readonly Cookie[] | null> {
    const cookies = await partitionOf(view)
      .cookies.get()
      .catch(() => null);
    return cookies?.filter((cookie) => cookieAppliesToHost(cookie, host)) ?? null;
  }

  async function storageOf(view: PageView, isGlance: boolean): Promise<StorageCounts> {
    if (isProtectedDocument(view, view.state.url)) return NO_STORAGE;
    return view.call(countStorage, [isGlance], { timeoutMs: STORAGE_TIMEOUT_MS }).catch(() => NO_STORAGE);
  }

  async function inspect(
    view: PageView,
    detail: SitePrivacyDetail | 'glance' = 'summary',
  ): Promise<PrivacyInspection | { readonly ok: false }> {
    const host = hostOf(view.state.url);
    if (!host || view.state.closed) return REFUSED;
    const [cookies, storage] = await Promise.all([
      siteCookies(view, host),
      storageOf(view, detail === 'glance'),
    ]);
    if (view.state.closed || hostOf(view.state.url) !== host) return REFUSED;

    const classified = cookies?.map((cookie) => ({
      cookie,
      role: classifyCookie({ ...traitsFromCookie(cookie), domain: cookie.domain }, host),
    }));
    const countOf = (test: (role: CookieRole) => boolean) =>
      classified?.filter(({ role }) => test(role)).length ?? null;
    const { hosts, observed = 0, blocked = 0, truncated = false } = trackers.of(view) ?? {};
    return {
      ok: true,
      site: registrableSite(host),
      cookies: {
        count: classified?.length ?? null,
        functional: countOf((role) => role === 'functional'),
        tracking: countOf(isTrackingRole),
        unclassified: countOf((role) => role === ''),
        ...(detail === 'cookies' &&
          classified && {
            items: classified.slice(0, MAX_COOKIES).map(({ cookie, role }) => describe(cookie, role)),
          }),
      },
      storage,
      trackers: {
        observed,
        hosts: hosts?.size ?? 0,
        blocked,
        truncated,
        ...(detail === 'trackers' && {
          items: [...(hosts?.values() ?? [])]
            .map((entry) => ({ ...entry }))
            .sort((a, b) => b.count - a.count || a.host.localeCompare(b.host)),
        }),
      },
    };
  }

  async function clearSiteData(view: PageView, origin: string): Promise<{ readonly ok: true } | Refused> {
    const isPresent = () => !view.state.closed && parseWebUrl(view.state.url)?.origin === origin;
    const partition = partitionOf(view);
    const host = hostOf(origin);
    if (!host || !isPresent()) return CANCELLED;
    const cookies = await siteCookies(view, host);
    if (!cookies) return REFUSED;

    const steps = [
      () =>
        Promise.allSettled(
          cookies.map((cookie) => partition.cookies.remove(cookieAddress(cookie), cookie.name)),
        ),
      () => partition.clearData({ origin }),
      () => view.call(emptySessionStorage, [origin], { timeoutMs: STORAGE_TIMEOUT_MS }),
    ];
    try {
      for (const step of steps) {
        if (!isPresent()) return CANCELLED;
        await step();
      }
    } catch {
      return isPresent() ? REFUSED : CANCELLED;
    }
    return isPresent() ? { ok: true } : CANCELLED;
  }

  return Object.freeze({ inspect, clearSiteData });
}

function describe(cookie: Cookie, role: CookieRole): StoredCookie {
  const { name, path, expires, secure, httpOnly, sameSite } = cookie;
  return {
    name,
    domain: cookieHost(cookie),
    path: path || '/',
    expires: expires === undefined ? null : Math.round(expires * 1000),
    secure,
    httpOnly,
    sameSite,
    role,
  };
}
