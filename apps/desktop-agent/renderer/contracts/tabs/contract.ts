import type { TabsBesideTasksContract } from './beside-tasks/contract.ts';
import type { TabsChromeContract } from './chrome/contract.ts';
import type { TabsPagesContract } from './pages/contract.ts';

/** The browser as the user sees it, room by room. */
export type TabsContracts = TabsPagesContract | TabsChromeContract | TabsBesideTasksContract;
