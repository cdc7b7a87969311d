import type { ShellWindow } from '#shell/types/index.ts';
import type { FrontendLoad } from './frontend.ts';

export interface PreparedDesktop {
  readonly window: ShellWindow;
  readonly runtimeUrl: string;
  readonly frontendUrl: string;
}

/**
 * Brings the first window up. It shows the product's shell, inert, while the runtime still starts or waits, perhaps for
 * the person to answer a question of the system. Usually the runtime is ready first, and the page is loaded only once.
 */
export async function prepareDesktopRuntime(operations: {
  readonly createWindow: () => Promise<ShellWindow>;
  readonly startRuntime: () => Promise<string>;
  readonly startFrontend: () => Promise<string>;
  readonly loadFrontend: (window: ShellWindow, options: FrontendLoad) => Promise<void>;
  readonly waitUntilReady: () => Promise<void>;
}): Promise<PreparedDesktop> {
  let isReady = false;
  const runtime = operations.startRuntime();
  const ready = runtime.then(operations.waitUntilReady).then(() => {
    isReady = true;
  });
  // Its failure is told below, when the window can show it.
  ready.catch(() => {});
  const [window, frontendUrl] = await Promise.all([operations.createWindow(), operations.startFrontend()]);
  if (!isReady) await operations.loadFrontend(window, { passive: true });
  await ready;
  return { window, runtimeUrl: await runtime, frontendUrl };
}
