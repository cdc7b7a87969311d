export type FeedbackTone = '' | 'error' | 'success' | 'assistive' | 'listening';

export interface VoiceFeedbackState {
  /** The strip's own id, made of that of the field's voice button. */
  readonly id: string;
  readonly message: string;
  readonly tone: FeedbackTone;
  /** What "Try again" does, where that is offered. */
  readonly again: (() => void) | undefined;
  /** The level meter shows. */
  readonly listening: boolean;
  /** The latest levels, oldest first. */
  readonly waveform: readonly { readonly id: string; readonly level: number }[];
}

/** The line under a field that tells how its dictation stands. Without one nothing happens. */
export interface VoiceInputFeedbackFeature {
  /** Makes the field's strip, once. Undefined without button or field. */
  mount(pair: {
    readonly button: HTMLElement | null;
    readonly targetInput: HTMLElement | null;
  }): { readonly id: string } | undefined;
  set(field: HTMLElement, message: string, tone?: FeedbackTone, again?: () => void): void;
  setListening(field: HTMLElement, listening: boolean): void;
  pushWaveformSample(field: HTMLElement, level: number): void;
  clear(field: HTMLElement): void;
}
