import type { OfferedCommands, ShellCommands } from './commands/commands.ts';
import type { KeyRouter } from './commands/key-router.ts';
import type { Launches } from './launch/follow-launches.ts';
import type { LostWindows } from './lost-windows.ts';
import type { ShellWindows } from './shell-windows.ts';
import type { DraggedOutWindows } from './tear-off/dragged-out-windows.ts';
import type { WindowListeners } from './window-listeners.ts';
import type { WorkspaceWindows } from './workspace-windows.ts';

export { type OfferedCommands, runCommand } from './commands/commands.ts';
export { intoField } from './commands/into-field.ts';
export { type KeyOrigin, platformModifier, primary, type Shortcut } from './commands/key-router.ts';
export { leaveFullscreen } from './commands/leave-fullscreen.in-page.ts';
export { ensureMacOSDockVisibility } from './dock.ts';
export { createLazyWindowLoader } from './lazy-window.ts';
export { untilKeyboardLeaves } from './leaving-keyboard.ts';
export { UI_PARTITION } from './shell-windows.ts';
export { pointFrom, taskWindowBounds } from './tear-off/geometry.ts';
export {
  FULL_WINDOW_MIN_SIZE,
  fitWindowBounds,
  keepWindowOnDisplay,
  workAreaMatching,
} from './window-geometry.ts';
export type { WindowListener } from './window-listeners.ts';
export type { BrowserWindowRegistry } from './window-registry.ts';
export type { WindowContext, WorkspaceWindows } from './workspace-windows.ts';

/** The application's windows: opening them, which one is current, their keys and their menu. */
export interface AppWindows
  extends ShellWindows,
    Pick<DraggedOutWindows, 'fill'>,
    Pick<LostWindows, 'bringWindowsBack' | 'openSavedWindows' | 'openWindowFor'>,
    Pick<WindowListeners, 'listen'>,
    Pick<KeyRouter, 'addShortcut' | 'watchKeys' | 'refreshKeys'> {
  readonly workspace: WorkspaceWindows;
  readonly draggedOut: DraggedOutWindows;
  readonly commands: ShellCommands;
  /** Asks before the person ends or restarts the application. False when they want to keep what would be lost. */
  mayQuit(): Promise<boolean>;
  /** Gives these commands their keys and menu items. Offer them in `connect`. */
  offerCommands(commands: Partial<OfferedCommands>): void;
  /** Opens from now on what this launch and later ones ask for. */
  followLaunches(launches: Launches): void;
}
