import type { AreaContract, Done } from '../contracts/area-contract.ts';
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
    /** Allowing also reloads the page. */
    allowCookiesForSite(
      site: string,
      allowed?: boolean,
    ): Done & { readonly site?: string; readonly state?: CookieSiteState };
    /** A small card of the host's, under the site information button. */
    showCookieToast(
      card: CookieCard & { readonly tabId: string; readonly anchor?: CookieCardAnchor | undefined },
    ): Done;
    hideCookieToast(options: { readonly immediate?: boolean }): Done;
  };
  routes: {
    'POST /api/cookies/instruction': {
      body: { readonly message: string; readonly current: CookieSettingsSnapshot };
      /** What the model wrote, unchecked. */
      result: { readonly ok: true; readonly result: unknown };
    };
  };
  events: {
    protectionNotice: SiteNotice & { readonly rejected: boolean; readonly blocked: number };
    siteInsight: SiteNotice & SiteInsight & { readonly insightExpiresAt: number };
    cookieBreakage: SiteNotice & { readonly reason: string };
    cookieToastAction: { readonly id: string; readonly tabId: string };
  };
}

/** `off`: the Cookie Agent or its blocking is. */
export type CookieSiteState = 'off' | 'allowed' | 'blocked';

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
  readonly actions?: readonly { readonly id: string; readonly label: string; readonly primary?: boolean }[];
}

export interface CookieCardAnchor {
  readonly right: number;
  readonly bottom: number;
}
