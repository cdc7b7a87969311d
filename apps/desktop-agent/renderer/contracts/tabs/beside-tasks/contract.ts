import type { PendingFeature } from '../../pending.ts';

/** Tasks beside pages, sign-in pauses, links and popovers. */
export interface TabsBesideTasksContract {
  features: {
    browserAskControl: PendingFeature;
    browserAutoBrowseControl: PendingFeature;
    shellLinkRouting: PendingFeature;
    delegatedLaunch: PendingFeature;
    internalDocumentActions: PendingFeature;
    controlCenter: PendingFeature;
  };
  surfaces: {
    'control-center': string;
  };
}
