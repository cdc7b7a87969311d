import type { ReplyForms } from '../ai/replies/forms.ts';
import { isFilledText, isOneOf, listOf, membersOf, type UnreadMembers } from '../checks.ts';
import { mergeText } from '../text/merge-changes.ts';
import { normalizeHost } from '../web/site-hosts.ts';

export const SITE_ANSWERS = ['approve', 'reject'] as const;
export const CONSENT_ANSWERS = ['off', ...SITE_ANSWERS] as const;

export type SiteAnswer = (typeof SITE_ANSWERS)[number];

/** The Cookie Agent's settings of one profile. */
export interface CookieControlsSettings {
  readonly version: 1;
  readonly enabled: boolean;
  /** Whether the agent says what it did on a site. */
  readonly notify: boolean;
  /** Whether the person is told what a site stores while the agent is off. */
  readonly insights: boolean;
  /** How cookie banners are answered. */
  readonly consent: {
    answer: (typeof CONSENT_ANSWERS)[number];
    policy: string;
    sites: Readonly<Record<string, SiteAnswer>>;
  };
  /** `keepNecessary` is the standard level of protection; without it the level is strict. */
  readonly blockCookies: { enabled: boolean; keepNecessary: boolean; allowedSites: readonly string[] };
}

export interface CookieControlsPatch {
  enabled?: boolean;
  notify?: boolean;
  insights?: boolean;
  consent?: Partial<CookieControlsSettings['consent']>;
  blockCookies?: Partial<CookieControlsSettings['blockCookies']>;
}

export type CookieSettingsSnapshot = ReturnType<typeof cookieSettingsSnapshot>;

/** The settings as the Cookies agent is told them. */
export function cookieSettingsSnapshot({ enabled, consent, blockCookies }: CookieControlsSettings) {
  return {
    enabled,
    answer: consent.answer,
    blockCookies: blockCookies.enabled,
    policy: consent.policy,
    siteRules: consent.sites,
    allowedSites: blockCookies.allowedSites,
  };
}

/** What the Cookies agent answers, unchecked. */
export type WrittenCookieSettings = UnreadMembers<ReplyForms['interpretCookieInstruction']['data']>;

/**
 * The changes that the Cookies agent's answer states, and no others. The person may have changed the settings since it was
 * told them.
 */
export function cookieSettingsPatch(
  told: CookieControlsSettings,
  current: CookieControlsSettings,
  said: WrittenCookieSettings,
): CookieControlsPatch {
  const consent: CookieControlsPatch['consent'] = {};
  if (isOneOf(said.answer, CONSENT_ANSWERS)) consent.answer = said.answer;
  if (typeof said.policy === 'string')
    consent.policy = mergeText(told.consent.policy, current.consent.policy, said.policy);
  for (const { host, answer } of listOf(said.siteRules).map(membersOf)) {
    const site = cookieSiteHost(host);
    if (!site || !isOneOf(answer, [...SITE_ANSWERS, 'remove'] as const)) continue;
    const { [site]: _before, ...others } = consent.sites ?? current.consent.sites;
    consent.sites = answer === 'remove' ? others : { ...others, [site]: answer };
  }

  const blockCookies: CookieControlsPatch['blockCookies'] = {};
  if (typeof said.blockCookies === 'boolean') blockCookies.enabled = said.blockCookies;
  if (isOneOf(said.protection, ['standard', 'strict'] as const))
    blockCookies.keepNecessary = said.protection === 'standard';
  for (const { host, allow } of listOf(said.cookieExceptions).map(membersOf)) {
    const site = cookieSiteHost(host);
    if (!site || typeof allow !== 'boolean') continue;
    const allowed = new Set(blockCookies.allowedSites ?? current.blockCookies.allowedSites);
    if (allow) allowed.add(site);
    else allowed.delete(site);
    blockCookies.allowedSites = [...allowed];
  }

  const patch: CookieControlsPatch = {};
  if (typeof said.enabled === 'boolean') patch.enabled = said.enabled;
  if (Object.keys(consent).length > 0) patch.consent = consent;
  if (Object.keys(blockCookies).length > 0) patch.blockCookies = blockCookies;
  return patch;
}

/** What the answer names as a site, and no rule or exception can be kept for. */
export function unknownCookieSites({ siteRules, cookieExceptions }: WrittenCookieSettings): string[] {
  const named = [...listOf(siteRules), ...listOf(cookieExceptions)].map((one) => membersOf(one).host);
  return [...new Set(named)].filter((host): host is string => isFilledText(host) && !cookieSiteHost(host));
}

/** The host that a typed site rule is kept under, or the empty text for what names no website. */
export function cookieSiteHost(value: unknown): string {
  const host = normalizeHost(value);
  return host.includes('.') ? host : '';
}
