import type { RuntimeArea } from '../area.ts';
import type { CreateBrowserLauncher } from '../runtime/process-services.ts';
import { noBrowserAutomation } from './browser-automation.ts';

/** Runs once for the process, before a profile is open. */
export const createLauncher: CreateBrowserLauncher = () => null;

export function create(): RuntimeArea {
  return { turn: { browserAutomation: noBrowserAutomation, browserWork: null } };
}
