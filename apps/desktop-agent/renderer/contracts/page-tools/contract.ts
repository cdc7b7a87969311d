import type { PendingFeature } from '../pending.ts';

/** The history page and the tools that work on a web page. */
export interface PageToolsContract {
  features: {
    browserLibrary: PendingFeature;
  };
}
