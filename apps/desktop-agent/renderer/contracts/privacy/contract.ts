import type { PendingFeature } from '../pending.ts';

/** Cookie controls and tracker blocking. */
export interface PrivacyContract {
  features: {
    cookieControlsTask: PendingFeature;
  };
}
