import type { DesktopAnalytics } from './desktop-analytics.ts';

export interface Usage {
  readonly analytics: DesktopAnalytics;
  /** Tells the account service of a new installation, once the account's address is confirmed. */
  syncAccountLifecycle(): Promise<unknown>;
}
