import type { BundleArea } from '../core/bundle-area.tsx';
import { tabsBesideTasksArea } from './beside-tasks/area.ts';
import { tabsChromeArea } from './chrome/area.ts';
import { tabsPagesArea } from './pages/area.ts';

export const tabsArea: BundleArea = {
  rooms: [tabsPagesArea, tabsChromeArea, tabsBesideTasksArea],
};
