// The Cookie Agent's settings of one profile, and the only place that says what they mean for a site.
import { isOneOf } from '#shared/checks.ts';
import type { CookieSiteState, ProtectionLevel } from '#shared/privacy/contract.ts';
import {
  type CookieControlsPatch,
  type CookieControlsSettings,
  SITE_ANSWERS,
  type SiteAnswer,
} from '#shared/privacy/cookie-settings.ts';
import { findRule, siteOf } from '#shared/web/site-hosts.ts';
import { isWithinDomain } from '#shared/web/web-url.ts';
import type { ProfileFile } from '../profile-file.ts';
import { MOST_SITES, normalizeSettings, patchSettings } from './cookie-settings.ts';
import { createPolicyVerdicts, type SiteClassifier } from './policy-verdicts.ts';

export type ConsentDecision = SiteAnswer | 'none';
type Change = { readonly ok: true; readonly settings: CookieControlsSettings } | { readonly ok: false };
type Listener = (settings: CookieControlsSettings) => void;

/** What blocking and the consent agent ask, for each request and each cookie: the answers come from memory. */
export interface CookieDecisions {
  /** Whether a site keeps its cookies. */
  cookiesAllowedFor(site: string): boolean;
  protectionLevel(): ProtectionLevel;
  blocksCookies(): boolean;
  cookieStateFor(site: string): CookieSiteState;
  /** Whether a consent prompt on the site is to be answered. */
  wantsAnswer(site: string): boolean;
  /** With what it is to be answered. May ask the hosted service what the person's policy says of the site. */
  decideConsent(site: string, page?: { readonly title?: string }): Promise<ConsentDecision>;
  /** Hears of every change that is to be enforced. */
  onChange(listener: () => void): () => void;
}

export interface CookieControls extends CookieDecisions {
  getSettings(): CookieControlsSettings;
  update(patch?: CookieControlsPatch): CookieControlsSettings;
  /** Refused for what names no site, and when no more rules fit. */
  setSiteAnswer(site: string, answer: SiteAnswer | 'default'): Change;
  setCookiesAllowed(site: string, allowed: boolean): Change;
  onChange(listener: Listener): () => void;
}

export function createCookieControls(
  parts: Partial<ProfileFile> & {
    readonly classifySites?: SiteClassifier;
    readonly onVerdict?: () => void;
    readonly now?: () => number;
  } = {},
): CookieControls {
  const listeners = new Set<Listener>();
  const verdicts = createPolicyVerdicts(parts);
  let settings = normalizeSettings(parts.load?.());

  function update(patch: CookieControlsPatch = {}): CookieControlsSettings {
    const before = settings;
    settings = patchSettings(before, patch);
    if (settings.consent.policy !== before.consent.policy) verdicts.forget();
    parts.save?.(settings);
    if (enforcedPartOf(settings) !== enforcedPartOf(before)) tellAll(listeners, settings);
    return settings;
  }

  const ruleFor = (host: string) =>
    settings.consent.sites[findRule(Object.keys(settings.consent.sites), host)];

  /** What is known about a site without asking anybody. */
  function knownAnswer(host: string): ConsentDecision {
    return ruleFor(host) ?? verdicts.known(host) ?? 'none';
  }

  const blocksCookies = () => settings.enabled && settings.blockCookies.enabled;

  function cookiesAllowedFor(site: string): boolean {
    if (!blocksCookies()) return true;
    const host = siteOf(site);
    if (!host) return false;
    return findRule(settings.blockCookies.allowedSites, host) !== '' || knownAnswer(host) === 'approve';
  }

  function setSiteAnswer(site: string, answer: SiteAnswer | 'default'): Change {
    const host = siteOf(site);
    const { [host]: _before, ...others } = settings.consent.sites;
    if (!host || !isOneOf(answer, ['default', ...SITE_ANSWERS])) return { ok: false };
    const sites = answer === 'default' ? others : { ...settings.consent.sites, [host]: answer };
    return changeSites({ sites });
  }

  function setCookiesAllowed(site: string, allowed: boolean): Change {
    const host = siteOf(site);
    const { allowedSites } = settings.blockCookies;
    if (!host) return { ok: false };
    if (allowed) return changeSites({ allowedSites: [...allowedSites.filter((one) => one !== host), host] });
    // An approved site would keep its cookies all the same.
    const sites = knownAnswer(host) === 'approve' && { ...settings.consent.sites, [host]: 'reject' as const };
    return changeSites({
      allowedSites: allowedSites.filter((one) => !isWithinDomain(host, one)),
      ...(sites && { sites }),
    });
  }

  /** Changes nothing when there are more than can be kept: the last one would be lost. */
  function changeSites({
    sites,
    allowedSites,
  }: {
    readonly sites?: Readonly<Record<string, SiteAnswer>>;
    readonly allowedSites?: readonly string[];
  }): Change {
    if (Object.keys(sites ?? {}).length > MOST_SITES || (allowedSites ?? []).length > MOST_SITES)
      return { ok: false };
    const changed = update({
      ...(sites && { consent: { sites } }),
      ...(allowedSites && { blockCookies: { allowedSites } }),
    });
    return { ok: true, settings: changed };
  }

  async function decideConsent(site: string, { title = '' } = {}): Promise<ConsentDecision> {
    const host = siteOf(site);
    if (!host || !settings.enabled) return 'none';
    const rule = ruleFor(host);
    if (rule) return rule;
    const { policy } = settings.consent;
    const verdict = policy ? await verdicts.ask(policy, host, title) : 'none';
    const answer = verdict === 'none' ? settings.consent.answer : verdict;
    return answer === 'off' ? 'none' : answer;
  }

  return Object.freeze({
    getSettings: () => settings,
    update,
    setSiteAnswer,
    cookiesAllowedFor,
    protectionLevel: () => (settings.blockCookies.keepNecessary ? 'standard' : 'strict'),
    blocksCookies,
    wantsAnswer(site) {
      const host = siteOf(site);
      const { answer, policy } = settings.consent;
      return (
        host !== '' && settings.enabled && (ruleFor(host) !== undefined || answer !== 'off' || policy !== '')
      );
    },
    setCookiesAllowed,
    cookieStateFor(site) {
      if (!blocksCookies() || !siteOf(site)) return 'off';
      return cookiesAllowedFor(site) ? 'allowed' : 'blocked';
    },
    decideConsent,
    onChange(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  } satisfies CookieControls);
}

function enforcedPartOf({ notify: _, insights: __, ...enforced }: CookieControlsSettings): string {
  return JSON.stringify(enforced);
}

/** The decisions of the profile that is active at the moment. Without one nothing is blocked and nothing answered. */
export function createCookieControlsView(active: () => CookieControls | undefined) {
  const listeners = new Set<() => void>();
  const view: CookieDecisions = Object.freeze({
    cookiesAllowedFor: (site) => active()?.cookiesAllowedFor(site) ?? true,
    protectionLevel: () => active()?.protectionLevel() ?? 'standard',
    blocksCookies: () => active()?.blocksCookies() ?? false,
    cookieStateFor: (site) => active()?.cookieStateFor(site) ?? 'off',
    wantsAnswer: (site) => active()?.wantsAnswer(site) ?? false,
    decideConsent: async (site, page) => (await active()?.decideConsent(site, page)) ?? 'none',
    onChange(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  } satisfies CookieDecisions);
  return Object.freeze({
    view,
    /** Has the view's listeners hear of changes to these controls from now on. */
    adopt: (controls: CookieControls) => controls.onChange(() => tellAll(listeners, undefined)),
  });
}

/** Tells all who listen. One that fails harms neither the change nor the others. */
function tellAll<Value>(listeners: ReadonlySet<(value: Value) => void>, value: Value): void {
  for (const listener of [...listeners]) {
    try {
      listener(value);
    } catch (error) {
      console.error('[Orvanta] A listener to the cookie settings failed:', error);
    }
  }
}
