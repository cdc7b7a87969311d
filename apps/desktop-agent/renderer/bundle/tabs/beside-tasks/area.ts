import type { TabsBesideTasksContract } from '../../../contracts/tabs/beside-tasks/contract.ts';
import type { BundleArea } from '../../core/bundle-area.tsx';
import { createAskControl, createAutoBrowseControl } from './toolbar-controls.tsx';
import './beside-tasks.css';

export const tabsBesideTasksArea: BundleArea<TabsBesideTasksContract> = {
  features: {
    browserAskControl: createAskControl,
    browserAutoBrowseControl: createAutoBrowseControl,
  },
};
