import type { Off } from './events.ts';
import type { Frame } from './frame.ts';
import type { PageView } from './view.ts';

/** Pictures of tabs, windows and screens: for the application, and for pages that ask for them (`getDisplayMedia`). */
export interface DisplayCapture {
  /** Begins to watch a view, which may be hidden and go to other pages, or something on the desktop. */
  watch(source: PageView | DesktopSource): Promise<PictureFeed>;
  /** The application or a page is watching this view. */
  isWatched(view: PageView): boolean;
  /** Screens first, then windows. Empty without a display. */
  sources(options?: SourceOptions): Promise<readonly DesktopSource[]>;
  /**
   * From now on new pages of the partition get what the one answerer grants, and with nothing they are refused. The
   * engine shows no chooser of its own. Pages of other partitions can capture nothing.
   */
  answerRequest(
    partition: string,
    answer: (request: DisplayCaptureRequest) => Promise<DisplayCaptureAnswer>,
  ): Off;
}

export interface PictureFeed {
  /** The newest JPEG picture. Waits until there is a new one; undefined when there will be none. */
  next(): Promise<Uint8Array | undefined>;
  end(): void;
}

export interface SourceOptions {
  readonly kinds?: readonly ('screen' | 'window')[];
  /** Costs a moment for each source. */
  readonly previews?: boolean;
}

export interface DesktopSource {
  /** Begins with `screen:` or `window:`. */
  readonly id: string;
  readonly name: string;
  /** Of a screen, as `screens` names it. */
  readonly displayId?: string;
  /** A JPEG image. Absent where the system gives none, and for a window that is not on the screen. */
  readonly preview?: Uint8Array;
  /** The program's icon, as PNG. */
  readonly icon?: Uint8Array;
}

export interface DisplayCaptureRequest {
  readonly view: PageView;
  readonly frame: Frame;
  readonly origin: string;
  readonly audio: boolean;
  /** The person has just done something in the page. */
  readonly userGesture: boolean;
}

export type DisplayCaptureAnswer = DisplayCaptureGrant | { readonly refused: 'by-person' | 'by-rule' };

export interface DisplayCaptureGrant {
  /** The view may be hidden, and go to other pages. */
  readonly video: PageView | DesktopSource;
  /** Its sound arrives about a second late. */
  readonly audio?: PageView;
}
