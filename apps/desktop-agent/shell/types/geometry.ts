/** All measures are in device-independent pixels. */
export interface Point {
  readonly x: number;
  readonly y: number;
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

export interface Bounds extends Point, Size {}

/** A part of a view that is left out, with corners as round as this. */
export interface Opening extends Bounds {
  readonly radius: number;
}
