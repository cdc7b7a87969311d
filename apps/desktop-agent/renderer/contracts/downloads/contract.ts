import type { PendingFeature } from '../pending.ts';

/** The downloads button and its list. */
export interface DownloadsContract {
  features: {
    browserDownloads: PendingFeature;
  };
}
