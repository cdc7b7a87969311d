import type { Appearance } from './appearance.ts';
import type { Application } from './application.ts';
import type { Automation } from './automation.ts';
import type { DisplayCapture } from './capture.ts';
import type { Clipboard } from './clipboard.ts';
import type { Dialogs } from './dialogs.ts';
import type { Menus } from './menus.ts';
import type { Messages } from './messages.ts';
import type { Notifications } from './notifications.ts';
import type { Partitions } from './partition.ts';
import type { Screens } from './screens.ts';
import type { Secrets } from './secrets.ts';
import type { System } from './system.ts';
import type { Views } from './view.ts';
import type { Windows } from './window.ts';

export type * from './appearance.ts';
export type * from './application.ts';
export type * from './automation.ts';
export type * from './capture.ts';
export type * from './clipboard.ts';
export type * from './cookies.ts';
export type * from './dialogs.ts';
export type * from './downloads.ts';
export type * from './events.ts';
export type * from './frame.ts';
export type * from './geometry.ts';
export type * from './input.ts';
export type * from './instance-lock.ts';
export type * from './menus.ts';
export type * from './messages.ts';
export type * from './navigation.ts';
export type * from './notifications.ts';
export type * from './outcome.ts';
export type * from './page-scripts.ts';
export type * from './partition.ts';
export type * from './permissions.ts';
export type * from './pictures.ts';
export type * from './questions.ts';
export type * from './requests.ts';
export type * from './screens.ts';
export type * from './secrets.ts';
export type * from './sound.ts';
export type * from './system.ts';
export type * from './view.ts';
export type * from './view-events.ts';
export type * from './window.ts';

/**
 * The desktop shell. Everything can be listened to and configured before `application.start()`; windows and views
 * exist only after it. Take the part you need, not the whole.
 */
export interface Shell {
  readonly application: Application;
  readonly appearance: Appearance;
  readonly screens: Screens;
  readonly windows: Windows;
  readonly views: Views;
  readonly messages: Messages;
  readonly partitions: Partitions;
  readonly dialogs: Dialogs;
  readonly menus: Menus;
  readonly clipboard: Clipboard;
  readonly notifications: Notifications;
  readonly system: System;
  readonly secrets: Secrets;
  readonly automation: Automation;
  readonly displayCapture: DisplayCapture;
}

export interface ShellOptions {
  /** Shown to the person wherever the system names the application. */
  readonly name: string;
  /** Private to the application; the engine keeps the partitions in it. */
  readonly folder: string;
  /** A PNG image of 144 pixels. Panels show it for a window. The engine takes it once, when its profile is new. */
  readonly icon?: Uint8Array;
  /** A WOFF2 file for title bars, menus and dialogs; without one they have the system's typeface. */
  readonly typeface?: string;
  /** Without any display, for tests and machines that have none. */
  readonly headless?: boolean;
  /** The browser program; the one found on the machine when left out. */
  readonly browser?: string;
  /** Makes what pages are told out of the engine's own text. */
  readonly userAgent?: (engineDefault: string) => string;
}
