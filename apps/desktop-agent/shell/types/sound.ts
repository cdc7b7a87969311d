import type { Outcome } from './outcome.ts';

export interface ViewSound {
  /**
   * Records what the view plays, and nothing else, until stopped or until the view is closed. The person goes on
   * hearing it. Works for hidden and muted views too and goes on when the page changes.
   */
  recordSound(options: SoundOptions): Promise<Outcome<SoundRecording>>;
}

export interface SoundOptions {
  /** About how long a slice is; a second unless told otherwise. */
  readonly sliceMs?: number;
  /** Gets the slices in their order. Put one after another they are the whole sound. */
  readonly slice: (slice: SoundSlice) => void;
}

/** A whole file that can be decoded by itself: MP4 with Opus sound, and a tiny picture that means nothing. */
export interface SoundSlice {
  readonly bytes: Uint8Array;
  /** When its sound began, in milliseconds since 1970. */
  readonly from: number;
}

export interface SoundRecording {
  /** The last slice has been delivered when this is done. */
  stop(): Promise<void>;
}
