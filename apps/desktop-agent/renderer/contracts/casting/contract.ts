import type { PendingFeature } from '../pending.ts';

/** Casting a page to another screen. */
export interface CastingContract {
  features: {
    browserCast: PendingFeature;
    browserCastPanel: PendingFeature;
  };
}
