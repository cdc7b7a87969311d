import type { Point } from './geometry.ts';
import type { ShellWindow } from './window.ts';

export interface Menus {
  /** Settles when the menu has closed, after the chosen item's `choose` was called; false when none was. */
  popup(items: readonly MenuItem[], options: PopupOptions): Promise<boolean>;
  /**
   * The application's menu, with its accelerators. They count in every window, and only for keys that neither a key
   * rule nor the page wanted.
   */
  setApplicationMenu(menus: readonly Submenu[]): Promise<void>;
}

export interface PopupOptions {
  readonly window: ShellWindow;
  /** In the window's content area; at the pointer when left out. */
  readonly at?: Point;
  /** Opened with the keyboard, it begins at its first item. */
  readonly byKey?: boolean;
  /** Closes the menu without a choice. */
  readonly signal?: AbortSignal;
}

export type MenuItem = MenuSeparator | MenuCommand | Submenu;

export interface MenuSeparator {
  readonly kind: 'separator';
}

type Modifier = 'CommandOrControl' | 'Command' | 'Control' | 'Alt' | 'Shift';

// biome-ignore format: one key after the other
type Key =
  | 'A' | 'B' | 'C' | 'D' | 'E' | 'F' | 'G' | 'H' | 'I' | 'J' | 'K' | 'L' | 'M' | 'N' | 'O' | 'P' | 'Q' | 'R' | 'S'
  | 'T' | 'U' | 'V' | 'W' | 'X' | 'Y' | 'Z' | '\\' | 'Space' | 'Left' | 'Right';

/** A key with further modifiers, in this order. */
export type AcceleratorKey = `${'' | 'Alt+'}${'' | 'Shift+'}${Key}`;

/** A shortcut as it is written, such as `CommandOrControl+Shift+N`. */
export type Accelerator = `${Modifier}+${AcceleratorKey}` | `F${number}`;

export interface MenuCommand {
  readonly kind: 'command';
  readonly label: string;
  readonly accelerator?: Accelerator;
  /** Shows the accelerator but leaves the key alone. */
  readonly acceleratorIsHint?: boolean;
  /** A function is asked whenever the menu opens; its key works all the time. */
  readonly enabled?: boolean | (() => boolean);
  readonly hidden?: boolean;
  readonly checked?: boolean;
  /** Gets the window from which it was chosen, if there is one. */
  readonly choose?: (window: ShellWindow | undefined) => unknown;
  /** What is typed next is meant for the view that `choose` brings to `receiveTyping` before it settles. */
  readonly leadsAway?: boolean;
}

export interface Submenu {
  readonly kind: 'submenu';
  readonly label: string;
  readonly items: readonly MenuItem[];
  readonly hidden?: boolean;
}
