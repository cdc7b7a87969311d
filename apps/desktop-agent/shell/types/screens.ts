import type { Emitter } from './events.ts';
import type { Bounds, Point, Size } from './geometry.ts';
import type { Outcome } from './outcome.ts';
import type { Capture } from './pictures.ts';

export interface Screens extends Emitter<{ changed: readonly Display[] }> {
  /** Kept up to date from the first window on; before that one display of a common size is assumed. */
  readonly displays: readonly Display[];
  readonly primary: Display;
  displayAt(point: Point): Display;
  /**
   * Where the pointer was last seen. Over other applications it is only known where the system tells;
   * `exact` says whether it did, and only then `isPressed` can be true: the first button is down.
   */
  pointer(): Promise<Point & { readonly exact: boolean; readonly isPressed?: boolean }>;
  /** What the display shows at this moment, other programs included. */
  capture(display: Display): Promise<Outcome<TakenPicture>>;
}

export interface TakenPicture {
  /** Takes its time: whoever hid something for the picture can show it again before. */
  toJpeg(options: JpegOptions): Promise<Capture>;
}

export interface JpegOptions {
  readonly size: Size;
  /** From 0 to 100. */
  readonly quality: number;
}

export interface Display {
  readonly id: string;
  readonly bounds: Bounds;
  /** Without task bars and docks. */
  readonly workArea: Bounds;
  readonly scale: number;
  readonly primary: boolean;
}
