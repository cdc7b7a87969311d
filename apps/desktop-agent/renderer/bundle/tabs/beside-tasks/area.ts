import type { TabsBesideTasksContract } from '../../../contracts/tabs/beside-tasks/contract.ts';
import { type BundleArea, stub } from '../../core/bundle-area.tsx';

export const tabsBesideTasksArea: BundleArea<TabsBesideTasksContract> = {
  features: {
    browserAskControl: stub,
    browserAutoBrowseControl: stub,
    shellLinkRouting: stub,
    delegatedLaunch: stub,
    internalDocumentActions: stub,
    controlCenter: stub,
  },
};
