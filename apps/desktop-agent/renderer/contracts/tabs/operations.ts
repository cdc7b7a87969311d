import type { BrowserTaskOperations } from './beside-tasks/operations.ts';
import type { BrowserChromeOperations } from './chrome/operations.ts';
import type { BrowserPageOperations } from './pages/operations.ts';

/** All that other areas ask of the browser. */
export interface BrowserNavigationOperations
  extends BrowserPageOperations,
    BrowserChromeOperations,
    BrowserTaskOperations {}
