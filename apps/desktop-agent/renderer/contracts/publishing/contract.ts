import type { PendingFeature } from '../pending.ts';

/** Publishing to WordPress. */
export interface PublishingContract {
  features: {
    wordpressConnections: PendingFeature;
  };
}
