import type { CookieDecisions } from './cookies/cookie-controls.ts';
import type { ProtectionNotice } from './insight/protection-notice.ts';
import type { SignInJourneys } from './sign-in/journeys.ts';

export type { CookieDecisions } from './cookies/cookie-controls.ts';
export type { SignInJourneys } from './sign-in/journeys.ts';

export interface Privacy {
  /** Of the profile that is open at the moment. */
  readonly cookies: CookieDecisions;
  /**
   * Sign-ins that cookie blocking leaves alone. Whoever fills in a password begins one of the kind `credentials` for the
   * frame; scripts of ours stay out of documents that it protects.
   */
  readonly signIns: SignInJourneys;
  /** Hears from the consent agent what it did on a page, and tells the person. */
  readonly notice: Pick<ProtectionNotice, 'answered' | 'finished'>;
}
