import type { AreaContract, Done } from '../contracts/area-contract.ts';
import type { ApiFailure } from '../contracts/routes.ts';
import type { ConsentQuestion } from './consent.ts';
import type {
  CookieControlsPatch,
  CookieControlsSettings,
  CookieSettingsSnapshot,
} from './cookie-settings.ts';

export interface PrivacyContract extends AreaContract {
  methods: {
    getCookieControls(): CookieControlsSettings;
    updateCookieControls(patch: CookieControlsPatch): CookieControlsSettings;
    getCookieSiteState(site: string): { readonly state: CookieSiteState; readonly insightExpiresAt: number };
    /** Lets a site have its cookies, or no longer. Allowing also reloads the page. */
    allowCookiesForSite(
      site: string,
      allowed?: boolean,
    ): Done & { readonly site?: string; readonly state?: CookieSiteState };
    /** Shows a small card of the host's, under the site information button. */
    showCookieToast(
      card: CookieCard & { readonly tabId: string; readonly anchor?: CookieCardAnchor | undefined },
    ): Done;
    hideCookieToast(options: { readonly immediate?: boolean }): Done;
    /** What the site stores and which trackers it has reached. Only for the origin that the selected tab shows. */
    getSitePrivacy(origin: string, detail?: SitePrivacyDetail): SitePrivacyReport | Refused;
    clearSiteData(origin: string): SiteDataClearing;
    /** Newest first. */
    getCookieAgentHistory(): readonly CookieAgentActivity[];
    clearCookieAgentHistory(): readonly CookieAgentActivity[];
  };
  routes: {
    /** Whether the hosted service may be asked about cookie banners: its credential lies in secure storage. */
    'GET /api/cookies/ai-access': { result: { readonly ok: true; readonly enabled: boolean } };
    'POST /api/cookies/ai-access': {
      body: object;
      result:
        | { readonly ok: true; readonly enabled: boolean }
        | (ApiFailure & { readonly enabled: false; readonly secureStorageRecoveryAction?: unknown });
    };
    'POST /api/cookies/classify-sites': {
      body: CookieSitesQuestion;
      result: { readonly ok: true; readonly result: CookieSitesAnswer | null };
    };
    'POST /api/cookies/consent-control': {
      body: ConsentQuestion;
      /** A `PromptVerdict`, unchecked. */
      result: { readonly ok: true; readonly result: unknown };
    };
    'POST /api/cookies/cookie-roles': {
      body: CookieRolesQuestion;
      result: { readonly ok: true; readonly result: unknown };
    };
    'POST /api/cookies/instruction': {
      body: { readonly message: string; readonly current: CookieSettingsSnapshot };
      /** What the model wrote, unchecked. */
      result: { readonly ok: true; readonly result: unknown };
    };
  };
  events: {
    protectionNotice: SiteNotice & { readonly rejected: boolean; readonly blocked: number };
    siteInsight: SiteNotice & SiteInsight & { readonly insightExpiresAt: number };
    cookieBreakage: SiteNotice & { readonly reason: CookieBreakage };
    cookieStatesChanged: undefined;
    cookieToastAction: { readonly id: string; readonly tabId: string };
  };
}

/** `off`: the Cookie Agent or its blocking is. */
export type CookieSiteState = 'off' | 'allowed' | 'blocked';

/** `standard` blocks what is known to track, `strict` also social trackers and the cookies of all third parties. */
export type ProtectionLevel = 'standard' | 'strict';

/** How a page failed after its site did not get all of its cookies. */
export type CookieBreakage = 'navigation_denied' | 'redirect_loop';

interface Refused {
  readonly ok: false;
}

/** A question to the hosted service: what the person's policy says of these sites. */
export interface CookieSitesQuestion {
  readonly policy: string;
  readonly sites: readonly { readonly id: string; readonly host: string; readonly title?: string }[];
}

/** The service's answer, unchecked. */
export interface CookieSitesAnswer {
  readonly sites?: readonly { readonly id?: unknown; readonly decision?: unknown }[];
}

/**
 * A question to the hosted service: what a site's cookies are for. It tells their names and build, never what they
 * hold.
 */
export interface CookieRolesQuestion {
  readonly site: string;
  readonly names: readonly string[];
  readonly traits?: readonly object[];
}

/** What the agent did with a site's cookie banner. */
export interface CookieAgentActivity {
  readonly host: string;
  readonly answer: 'approve' | 'reject' | 'hidden';
  readonly handledAt: number;
}

export type SitePrivacyDetail = 'summary' | 'cookies' | 'trackers';
export type TrackerCategory = 'analytics' | 'advertising' | 'social';
/** Empty for a cookie that nothing reliable is known about. */
export type CookieRole = TrackerCategory | 'functional' | '';

/** What the page's own document can see; null for a kind that could not be read. */
export interface StorageCounts {
  readonly localStorage: number | null;
  readonly sessionStorage: number | null;
  readonly indexedDb: number | null;
  readonly cacheStorage: number | null;
  readonly serviceWorkers: number | null;
}

export interface StoredCookie {
  readonly name: string;
  readonly domain: string;
  readonly path: string;
  /** In milliseconds since the epoch; null for a cookie of the session. */
  readonly expires: number | null;
  readonly secure: boolean;
  readonly httpOnly: boolean;
  readonly sameSite: string;
  readonly role: CookieRole;
}

export interface TrackerHost {
  readonly host: string;
  readonly category: TrackerCategory;
  readonly count: number;
  readonly blocked: number;
  /** In milliseconds since the epoch. */
  readonly lastSeen: number;
}

/** What a page stores and which trackers it has reached. */
export interface PrivacyInspection {
  readonly ok: true;
  readonly site: string;
  /** Counts are null when the cookies could not be read. */
  readonly cookies: {
    readonly count: number | null;
    readonly functional: number | null;
    readonly tracking: number | null;
    readonly unclassified: number | null;
    readonly items?: readonly StoredCookie[];
  };
  readonly storage: StorageCounts;
  readonly trackers: {
    readonly observed: number;
    readonly hosts: number;
    readonly blocked: number;
    /** More hosts were seen than the record holds; the totals count them all. */
    readonly truncated: boolean;
    readonly items?: readonly TrackerHost[];
  };
}

export interface SitePrivacyReport extends PrivacyInspection {
  readonly agentEnabled: boolean;
  readonly protection: CookieSiteState;
  readonly level: ProtectionLevel;
  /** The agent's remembered answer to the site's cookie banner. */
  readonly consent: Pick<CookieAgentActivity, 'answer' | 'handledAt'> | null;
}

export type SiteDataClearing =
  | {
      readonly ok: true;
      readonly before: { readonly cookies: number | null; readonly storage: StorageCounts };
      /** Measured afterwards. */
      readonly privacy: SitePrivacyReport;
    }
  /** `cancelled`: the tab had left the site, and nothing more was touched. */
  | (Refused & { readonly cancelled?: true });

export interface SiteNotice {
  readonly tabId: string;
  readonly site: string;
}

export interface SiteInsight {
  readonly kind: 'storage' | 'tracking';
  readonly cookies?: number;
  readonly localStorage?: number;
  readonly trackers?: number;
}

export interface CookieCard {
  readonly title: string;
  readonly detail: string;
  /** A third text, below the others. */
  readonly note?: string;
  /** Explains something once, and stays until the person has answered it. */
  readonly education?: boolean;
  readonly icon?: 'privacy' | 'writing';
  readonly actions?: readonly { readonly id: string; readonly label: string; readonly primary?: boolean }[];
}

export interface CookieCardAnchor {
  readonly right: number;
  readonly bottom: number;
}
