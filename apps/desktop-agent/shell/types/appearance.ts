import type { Emitter } from './events.ts';

export type AppearanceMode = 'system' | 'light' | 'dark';

/** What pages learn from `prefers-color-scheme`. */
export interface Appearance extends Emitter<{ changed: { readonly dark: boolean } }> {
  readonly mode: AppearanceMode;
  /** The system's own choice is only known once the engine runs; light until then. */
  readonly dark: boolean;
  /** Sets the mode and waits for no page, as one that has crashed or hangs would keep everybody waiting. */
  setMode(mode: AppearanceMode): void;
}
