import { type EveryMember, isOneOf, isRecord, listOf, membersOf, type Unread } from '#shared/checks.ts';
import {
  CONSENT_ANSWERS,
  type CookieControlsPatch,
  type CookieControlsSettings,
  SITE_ANSWERS,
  type SiteAnswer,
} from '#shared/privacy/cookie-settings.ts';
import { normalizeHost } from '#shared/web/site-hosts.ts';

const LONGEST_POLICY = 2000;
export const MOST_SITES = 500;

/** Makes settings of whatever was stored or sent, field by field. */
export function normalizeSettings(value: unknown): CookieControlsSettings {
  const { enabled, notify, insights, consent, blockCookies } = membersOf(
    value as Unread<CookieControlsSettings>,
  );
  const { answer, policy, sites } = membersOf(consent);
  const blocking = membersOf(blockCookies);
  return {
    version: 1,
    enabled: enabled === true,
    notify: notify !== false,
    insights: insights !== false,
    consent: {
      answer: isOneOf(answer, CONSENT_ANSWERS) ? answer : 'off',
      policy: typeof policy === 'string' ? policy.trim().slice(0, LONGEST_POLICY) : '',
      sites: siteRulesOf(sites),
    } satisfies EveryMember<CookieControlsSettings['consent']>,
    blockCookies: {
      enabled: blocking.enabled === true,
      keepNecessary: blocking.keepNecessary !== false,
      allowedSites: [...new Set(listOf(blocking.allowedSites).map(normalizeHost).filter(Boolean))].slice(
        0,
        MOST_SITES,
      ),
    } satisfies EveryMember<CookieControlsSettings['blockCookies']>,
  } satisfies EveryMember<CookieControlsSettings>;
}

function siteRulesOf(value: unknown): Readonly<Record<string, SiteAnswer>> {
  const rules = new Map<string, SiteAnswer>();
  for (const [site, answer] of Object.entries(membersOf(value))) {
    const host = normalizeHost(site);
    if (rules.size < MOST_SITES && host && isOneOf(answer, SITE_ANSWERS)) rules.set(host, answer);
  }
  return Object.fromEntries(rules);
}

/** The settings after a change. What the patch leaves out stays as it is. */
export function patchSettings(
  current: CookieControlsSettings,
  patch: CookieControlsPatch,
): CookieControlsSettings {
  const consent = { ...current.consent, ...withoutMissing(patch.consent) };
  const blockCookies = { ...current.blockCookies, ...withoutMissing(patch.blockCookies) };
  // Turning the agent on is enough to be protected.
  if (patch.enabled === true && !current.enabled) {
    if (consent.answer === 'off' && !patch.consent?.answer) consent.answer = 'reject';
    blockCookies.enabled = patch.blockCookies?.enabled ?? true;
  }
  return normalizeSettings({ ...current, ...withoutMissing(patch), consent, blockCookies });
}

function withoutMissing<Members extends object>(patch: Members | undefined): Partial<Members> {
  const given = isRecord(patch) ? Object.entries(patch).filter(([, value]) => value != null) : [];
  return Object.fromEntries(given) as Partial<Members>;
}
