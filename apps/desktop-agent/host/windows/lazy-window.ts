import { createSingleFlight } from '#shared/single-flight.ts';
import type { ShellWindow } from '#shell/types/index.ts';

/** A window that is made and loaded when it is first needed, and again after it has closed or failed to load. */
export interface LazyWindowLoader {
  /** Callers that come during a load share it, however long it takes. */
  ensure(): Promise<ShellWindow>;
}

export function createLazyWindowLoader(operations: {
  readonly createWindow: () => Promise<ShellWindow>;
  readonly loadWindow: (window: ShellWindow) => Promise<unknown>;
}): LazyWindowLoader {
  let ready: ShellWindow | undefined;

  const load = createSingleFlight(async () => {
    const window = await operations.createWindow();
    try {
      await operations.loadWindow(window);
    } catch (error) {
      if (!window.state.closed) {
        await window.destroy();
        throw error;
      }
    }
    if (window.state.closed) throw new Error('The window closed before it was ready.');
    ready = window;
    return window;
  });

  return Object.freeze({ ensure: async () => (ready && !ready.state.closed ? ready : load()) });
}
