import type { PendingFeature } from '../pending.ts';

/** Site permissions and site information. */
export interface PermissionsContract {
  features: {
    browserNotifications: PendingFeature;
  };
}
