import type { VerifiedAccount } from './account-lifecycle.ts';
import type { DesktopAnalytics } from './desktop-analytics.ts';

export interface Usage {
  readonly analytics: DesktopAnalytics;
  /** Tells the account service of a new installation, once the account's address is confirmed. */
  syncAccountLifecycle(known?: VerifiedAccount): Promise<unknown>;
}
