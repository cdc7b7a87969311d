import { isOneOf, listOf, membersOf } from '../checks.ts';

const SITE_ANSWERS = ['approve', 'reject'] as const;
const CONSENT_ANSWERS = ['off', ...SITE_ANSWERS] as const;

export interface CookieControlsSettings {
  readonly enabled: boolean;
  /** How cookie banners are answered. */
  readonly consent: {
    answer: (typeof CONSENT_ANSWERS)[number];
    policy: string;
    sites: Readonly<Record<string, (typeof SITE_ANSWERS)[number]>>;
  };
  readonly blockCookies: { enabled: boolean; allowedSites: readonly string[] };
}

export interface CookieControlsPatch {
  enabled?: boolean;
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

/** The changes that the Cookies agent's answer states, and no others. */
export function cookieSettingsPatch(current: CookieControlsSettings, written: unknown): CookieControlsPatch {
  const said = membersOf(written);
  const consent: CookieControlsPatch['consent'] = {};
  if (isOneOf(said.answer, CONSENT_ANSWERS)) consent.answer = said.answer;
  if (typeof said.policy === 'string') consent.policy = said.policy;
  for (const { host, answer } of listOf(said.siteRules).map(membersOf)) {
    const site = cookieSiteHost(host);
    if (!site || !isOneOf(answer, [...SITE_ANSWERS, 'remove'] as const)) continue;
    const { [site]: _before, ...others } = consent.sites ?? current.consent.sites;
    consent.sites = answer === 'remove' ? others : { ...others, [site]: answer };
  }

  const blockCookies: CookieControlsPatch['blockCookies'] = {};
  if (typeof said.blockCookies === 'boolean') blockCookies.enabled = said.blockCookies;
  for (const { host, allow } of listOf(said.cookieExceptions).map(membersOf)) {
    const site = cookieSiteHost(host);
    if (!site || typeof allow !== 'boolean') continue;
    const allowed = new Set(blockCookies.allowedSites ?? current.blockCookies.allowedSites);
    if (allow) allowed.add(site);
    else allowed.delete(site);
    blockCookies.allowedSites = [...allowed];
  }

  return {
    ...(typeof said.enabled === 'boolean' && { enabled: said.enabled }),
    ...(Object.keys(consent).length > 0 && { consent }),
    ...(Object.keys(blockCookies).length > 0 && { blockCookies }),
  };
}

/** The host that a site rule is kept under, or the empty text for what names no website. */
export function cookieSiteHost(value: unknown): string {
  const text = typeof value === 'string' ? value.trim() : '';
  const url = text.length <= 300 && URL.parse(text.includes('://') ? text : `https://${text}`);
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.port) return '';
  const host = url.hostname.replace(/\.$/, '');
  return host.includes('.') ? host : '';
}
