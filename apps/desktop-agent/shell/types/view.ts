import type { Emitter, Off } from './events.ts';
import type { Frame, FrameScripting } from './frame.ts';
import type { Bounds, Opening } from './geometry.ts';
import type { ViewInput, ViewTyping } from './input.ts';
import type { MessageTarget } from './messages.ts';
import type { ViewHistory, ViewNavigation } from './navigation.ts';
import type { Done } from './outcome.ts';
import type { PageScript } from './page-scripts.ts';
import type { ViewPictures } from './pictures.ts';
import type { ViewQuestions } from './questions.ts';
import type { ViewSound } from './sound.ts';
import type { ViewEvents } from './view-events.ts';
import type { ShellWindow } from './window.ts';

export interface Views {
  /** Creates a view; it has a blank document and is hidden unless told otherwise. */
  create(options: ViewOptions): Promise<PageView>;
  /** Every living view of every window, the windows' own pages included. */
  readonly all: readonly PageView[];
  byId(id: number): PageView | undefined;
  /** The view behind a target id of the page-debugging protocol. */
  byTargetId(targetId: string): PageView | undefined;
}

export interface ViewOptions {
  readonly window: ShellWindow;
  /** Names beginning with `persist:` are kept on disk, all others live in memory until they are cleared. */
  readonly partition: string;
  /** Run before the page's own scripts, in this order. */
  readonly scripts?: readonly PageScript[];
  /** `transparent` makes an overlay: what lies below shows through. White unless told otherwise. */
  readonly background?: string;
  readonly bounds?: Bounds;
  readonly visible?: boolean;
  readonly developerTools?: boolean;
  /**
   * Its pages come from the loopback address. The first one is there sooner: the engine need not change the process
   * for it. Of several such views in a partition only the first gains, or they would share one process.
   */
  readonly local?: boolean;
}

/**
 * A page with a process and a place in a window of its own. `state` answers at once; everything else reaches the
 * engine and takes a moment. Operations on one view are carried out in the order they were asked for.
 */
export interface PageView
  extends Emitter<ViewEvents>,
    FrameScripting,
    MessageTarget,
    ViewPlace,
    ViewNavigation,
    ViewQuestions,
    ViewPictures,
    ViewSound,
    ViewInput,
    ViewTyping,
    ViewTools {
  /** Never used again for another view. */
  readonly id: number;
  /** How the page-debugging protocol names the page; changes when the view moves to another window. */
  readonly targetId: string;
  readonly partition: string;
  readonly state: ViewState;
  readonly mainFrame: Frame;
  /** The main frame first, then its descendants. */
  readonly frames: readonly Frame[];
  /** Removes the view without asking its page. */
  close(): Promise<void>;
}

export interface ViewState {
  readonly closed: boolean;
  /** The committed address, empty before the first one. */
  readonly url: string;
  readonly title: string;
  /** Addresses of the page's icons, the preferred one first. */
  readonly icons: readonly string[];
  /** The main frame is loading. */
  readonly loading: boolean;
  /** The document answers a form that was sent. The history hears of it a moment later. */
  readonly answersForm: boolean;
  /** As it stood when a page came last. Until the first one the current entry is that of `continueHistory`. */
  readonly history: ViewHistory;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  readonly audible: boolean;
  readonly muted: boolean;
  readonly zoom: number;
  readonly responsive: boolean;
  readonly crashed: boolean;
  readonly focused: boolean;
  readonly visible: boolean;
  readonly bounds: Bounds;
  readonly developerTools: boolean;
}

export interface ViewPlace {
  readonly window: ShellWindow;
  setBounds(bounds: Bounds): Promise<void>;
  /** A hidden view keeps its page but paints nothing and runs its timers slowly. */
  setVisible(visible: boolean): Promise<void>;
  /** Parts of the view, in its own measures, through which what lies below it is seen and pressed. */
  setOpenings(openings: readonly Opening[]): Promise<void>;
  /** To the top of its window, or right above another of the window's views. */
  raise(above?: PageView): Promise<void>;
  focus(): Promise<void>;
  /**
   * Takes the view to another window. The engine cannot carry a living page over: it is loaded again there, with
   * its history, address and scroll position, and what was typed into it is lost. It arrives hidden.
   */
  moveTo(window: ShellWindow): Promise<{ readonly reloaded: boolean }>;
  /** Keeps the page painting at full speed though nobody sees it, until released. */
  keepRendering(): Promise<Off>;
  /** Lets the page believe that it has the keyboard, which stays where it is, until released. */
  pretendFocus(): Promise<Off>;
}

export interface ViewTools {
  setZoom(factor: number): Promise<void>;
  setMuted(muted: boolean): Promise<void>;
  /** Edits the focused field, like the items of an edit menu. */
  edit(command: EditCommand): Promise<void>;
  replaceMisspelling(word: string): Promise<void>;
  find(text: string, options?: FindOptions): Promise<FindResult>;
  stopFind(): Promise<void>;
  openDeveloperTools(options?: {
    readonly inspect?: { readonly x: number; readonly y: number };
  }): Promise<Done>;
  closeDeveloperTools(): Promise<void>;
}

export type EditCommand =
  'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'pasteAndMatchStyle' | 'delete' | 'selectAll';

export interface FindOptions {
  readonly forward?: boolean;
  /** Goes on from the current match instead of starting a new search. */
  readonly next?: boolean;
  /** The part of the page to search, as a selector; left out for all of it. */
  readonly within?: string;
}

export interface FindResult {
  /** Counts up with every search of the view. */
  readonly requestId: number;
  readonly matches: number;
  /** From 1; 0 without a match. */
  readonly activeMatch: number;
  /** The page shows a PDF, whose text can't be searched. */
  readonly hasPdf: boolean;
}
