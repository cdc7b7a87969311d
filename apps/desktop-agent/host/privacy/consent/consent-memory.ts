import type { CookieAgentActivity } from '#shared/privacy/contract.ts';

/** What the consent agent remembers of the sites in one partition. */
export interface ConsentMemory {
  /** What it did with the banner of a host, or null. */
  get(host: string): Pick<CookieAgentActivity, 'answer' | 'handledAt'> | null;
  /**
   * Whether a cookie may stay that would be removed as a tracking one: it records an answer to a banner, or was written
   * while a banner is being answered and is held until that is over.
   */
  keepsConsentCookie(host: string, name: string): boolean;
}

/** While nothing answers banners there is nothing to remember. */
export const NO_CONSENT_MEMORY: ConsentMemory = Object.freeze({
  get: () => null,
  keepsConsentCookie: () => false,
});
