/** Dictation into the composers. */
export interface VoiceInput {
  /** Whether it listens to, or still writes into, the field. */
  isBusyFor(field: HTMLElement | null): boolean | undefined;
  stop(options?: { readonly discard?: boolean }): void;
  /** Whether the answer to what was dictated is to be spoken. Asking ends it. */
  consumeResponse(field: HTMLElement | null): boolean | undefined;
}
