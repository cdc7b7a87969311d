import type { PendingFeature } from '../pending.ts';

/** Browsing time. */
export interface UsageContract {
  features: {
    browsingInsights: PendingFeature;
  };
}
