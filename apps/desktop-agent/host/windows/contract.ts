import type { ShellWindows } from './shell-windows.ts';
import type { WorkspaceWindows } from './workspace-windows.ts';

export { UI_PARTITION } from './shell-windows.ts';
export type { BrowserWindowRegistry } from './window-registry.ts';
export type { WindowContext, WorkspaceWindows } from './workspace-windows.ts';

/** The application's windows: opening them, which one is current, and which owns a tab. */
export interface AppWindows extends ShellWindows {
  readonly workspace: WorkspaceWindows;
}
