export interface ViewSound {
  /**
   * Records what the view's pages play, and nothing else, until stopped or until the view is closed. The person goes on
   * hearing it. Works for hidden and muted views too and goes on when the page changes. Heard is what audio and video
   * elements play, those of calls among them, and what scripts play by Web Audio.
   */
  recordSound(options: SoundOptions): SoundRecording;
}

export interface SoundOptions {
  /** About how long a slice is; a second unless told otherwise. */
  readonly sliceMs?: number;
  /** Gets the slices in their order; none while nothing plays. */
  readonly slice: (slice: SoundSlice) => void;
}

/** A piece of recorded sound: a whole file that can be decoded by itself, WebM with Opus. */
export interface SoundSlice {
  readonly bytes: Uint8Array;
  /** When its sound began, in milliseconds since 1970. */
  readonly from: number;
  /** The frame that plays it. Slices of one frame follow one another; several frames may play at once. */
  readonly frameId: string;
}

export interface SoundRecording {
  /** The last slices have been delivered when this is done. */
  stop(): Promise<void>;
}
