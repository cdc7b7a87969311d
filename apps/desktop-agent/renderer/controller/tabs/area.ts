import type { BrowserNavigationOperations } from '../../contracts/tabs/operations.ts';
import type { ControllerArea } from '../page-parts.ts';
import { type TabsBesideTasksParts, tabsBesideTasksArea } from './beside-tasks/area.ts';
import { type TabsChromeParts, tabsChromeArea } from './chrome/area.ts';
import { tabsDraggingArea } from './dragging/area.ts';
import { type TabsPagesParts, tabsPagesArea } from './pages/area.ts';

interface OwnParts {
  readonly browser: BrowserNavigationOperations;
}

export interface TabsParts extends OwnParts, TabsPagesParts, TabsChromeParts, TabsBesideTasksParts {}

export const tabsArea: ControllerArea<OwnParts> = {
  rooms: [tabsPagesArea, tabsChromeArea, tabsBesideTasksArea, tabsDraggingArea],
  parts: {
    browser: (page) => Object.freeze({ ...page.browserPages, ...page.browserChrome, ...page.browserTasks }),
  },
};
