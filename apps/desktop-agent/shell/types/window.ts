import type { Emitter, Off } from './events.ts';
import type { Bounds, Point, Size } from './geometry.ts';
import type { Done } from './outcome.ts';
import type { PageView, ViewOptions } from './view.ts';

export interface Windows extends Emitter<WindowsEvents> {
  open(options: WindowOptions): Promise<ShellWindow>;
  /** In the order they were opened. */
  readonly all: readonly ShellWindow[];
  /** The one with the keyboard, if it is one of ours. */
  readonly focused: ShellWindow | undefined;
}

export interface WindowsEvents {
  opened: ShellWindow;
  closed: ShellWindow;
  focused: ShellWindow;
}

export interface WindowOptions {
  readonly title: string;
  /** Seen until the page paints. */
  readonly background?: string;
  /** Instead of it where the system is dark. */
  readonly darkBackground?: string;
  readonly bounds?: Partial<Point> & Size;
  readonly minSize?: Size;
  /** Hidden unless told otherwise. */
  readonly show?: 'focused' | 'inactive' | 'hidden';
  /**
   * Shown, with the keyboard, only when the first document of its page can take keys, where the system allows that:
   * what is typed into an empty window is lost. The caller loads that document at once.
   */
  readonly awaitsPage?: boolean;
  /**
   * `system`, unless told otherwise: a title bar above the page. `none`: the page reaches to the top, the person
   * cannot move the window, and the system's window buttons may lie over the page's upper right corner.
   */
  readonly frame?: 'system' | 'none';
  readonly resizable?: boolean;
  /**
   * For a small helper beside other programs: without a frame, above everything, on every workspace, and without the
   * keyboard until `focus`. Its bounds are its page's. Where the system has no such windows it is an ordinary one.
   */
  readonly floating?: { readonly cornerRadius: number };
  /** Keeps its distance to this window when that one moves, and closes with it. */
  readonly parent?: ShellWindow;
  /** The window's own page: fills the window and lies below its other views. */
  readonly page: Omit<ViewOptions, 'window' | 'bounds' | 'visible'>;
}

/** A native window. It always has a page of its own; other views lie above that one. */
export interface ShellWindow extends Emitter<WindowEvents> {
  readonly id: number;
  readonly page: PageView;
  /** All views in it, the lowest (its own page) first. */
  readonly views: readonly PageView[];
  /** Replaced, never changed, whenever something about the window changes. */
  readonly state: WindowState;
  /** Its bounds when it last was neither maximized, minimized nor in full screen. */
  readonly normalBounds: Bounds;
  readonly minSize: Size;

  /** What is left out stays as it is. */
  setBounds(bounds: Partial<Bounds>): Promise<void>;
  setMinSize(size: Size): Promise<void>;
  center(): Promise<void>;
  setTitle(title: string): Promise<void>;
  setBackground(color: string): Promise<void>;

  /** A maximized window or one in full screen stays so. */
  show(options?: { readonly focus?: boolean }): Promise<void>;
  hide(): Promise<void>;
  focus(): Promise<void>;
  minimize(): Promise<void>;
  maximize(): Promise<void>;
  setFullScreen(fullScreen: boolean): Promise<void>;
  /** Back from minimised, maximised or full screen. */
  restore(): Promise<void>;

  setInTaskbar(inTaskbar: boolean): Promise<Done>;
  setOnAllWorkspaces(everywhere: boolean): Promise<Done>;

  /**
   * Asked when the person or `close` wants to close the window; it stays open until the answer and for good on
   * `stay`. Its views die with the window: the time to move those that should live on is now.
   */
  guardClose(guard: () => 'close' | 'stay' | Promise<'close' | 'stay'>): Off;
  /** False when a guard kept it open. */
  close(): Promise<boolean>;
  /** Closes it without asking anyone. */
  destroy(): Promise<void>;
  /** True from the moment its end is settled. Its views may go long before `closed` is told. */
  readonly closing: boolean;
}

export interface WindowState {
  readonly closed: boolean;
  readonly title: string;
  readonly bounds: Bounds;
  /** The area of the page, in screen coordinates. */
  readonly contentBounds: Bounds;
  readonly visible: boolean;
  readonly focused: boolean;
  readonly minimized: boolean;
  readonly maximized: boolean;
  readonly fullScreen: boolean;
}

export interface WindowEvents {
  moved: Bounds;
  resized: Bounds;
  focus: undefined;
  blur: undefined;
  shown: undefined;
  hidden: undefined;
  minimized: undefined;
  maximized: undefined;
  /** Back to an ordinary window, from minimised, maximised or full screen. */
  restored: undefined;
  'full-screen': boolean;
  closed: undefined;
}
