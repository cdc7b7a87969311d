import type { Emitter, Off } from './events.ts';
import type { MenuItem } from './menus.ts';
import type { Done, Outcome } from './outcome.ts';

/** What the desktop around the application offers. */
export interface System extends Emitter<SystemEvents> {
  readonly online: boolean;
  /** With the person's own programs for addresses and files. */
  openUrl(url: string): Promise<Done>;
  /** The name of the program that opens addresses of this scheme, such as `mailto`; empty when there is none. */
  applicationNameFor(scheme: string): Promise<string>;
  openFile(path: string): Promise<Done>;
  showInFolder(path: string): Promise<Done>;
  readonly loginItem: LoginItem;
  readonly shortcuts: GlobalShortcuts;
  readonly tray: Tray;
  memory(): Promise<MemoryFigures>;
  /** Whether nobody has touched the machine for a minute. */
  isIdle(): Promise<boolean>;
}

export interface SystemEvents {
  online: boolean;
  suspended: undefined;
  resumed: undefined;
  locked: undefined;
  unlocked: undefined;
}

/** Keys that reach the application whichever program has the keyboard. */
export interface GlobalShortcuts {
  register(accelerator: string, pressed: () => void): Promise<Outcome<Off>>;
  clear(): Promise<void>;
}

export interface Tray {
  show(options: TrayOptions): Promise<Outcome<TrayIcon>>;
}

export interface TrayOptions {
  /** A PNG image. */
  readonly icon: Uint8Array;
  readonly tooltip: string;
  readonly menu: readonly MenuItem[];
}

export interface TrayIcon {
  update(options: Partial<TrayOptions>): Promise<void>;
  remove(): Promise<void>;
}

/** Starting the application when the person logs in. */
export interface LoginItem {
  read(): Promise<Outcome<LoginItemState>>;
  set(enabled: boolean): Promise<Done>;
}

export interface LoginItemState {
  readonly registered: boolean;
  /** The system will really start it: registered, approved and not switched off elsewhere. */
  readonly enabled: boolean;
  readonly needsApproval: boolean;
}

export interface MemoryFigures {
  readonly totalBytes: number;
  readonly availableBytes: number;
  readonly processes: readonly ProcessFigures[];
}

export interface ProcessFigures {
  readonly pid: number;
  readonly kind: 'host' | 'engine' | 'page' | 'other';
  /** Views whose pages live in this process, where that is known. */
  readonly viewIds: readonly number[];
  readonly residentBytes: number;
  /** Time on the processor since the process began. */
  readonly cpuMs: number;
}
