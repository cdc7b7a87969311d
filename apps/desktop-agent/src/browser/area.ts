import type { RuntimeArea } from '../area.ts';
import type { CreateBrowserLauncher } from '../runtime/process-services.ts';
import { createBrowserAutomation } from './browser-automation.ts';
import { createBrowserLauncher } from './native/launcher.ts';

/** Runs once for the process, before a profile is open. */
export const createLauncher: CreateBrowserLauncher = ({ host }) =>
  createBrowserLauncher(process.env.ORVAN_CDP_URL, host);

export function create(): RuntimeArea {
  return { turn: { browserAutomation: createBrowserAutomation(), browserWork: null } };
}
