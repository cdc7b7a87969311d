import type { ShellWindow } from '#shell/types/index.ts';

export interface Voice {
  /** Its page may use the bridge, though it has no tabs. */
  readonly overlayWindow: ShellWindow | undefined;
}
