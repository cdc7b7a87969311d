import type { None } from '../pending.ts';
import type { TabsBesideTasksContract } from './beside-tasks/contract.ts';
import type { TabsChromeContract } from './chrome/contract.ts';
import type { TabsPagesContract } from './pages/contract.ts';

/** The browser as the user sees it. */
export interface TabsContract {
  features: None;
}

/** The area with its inner rooms. */
export type TabsContracts = TabsContract | TabsPagesContract | TabsChromeContract | TabsBesideTasksContract;
