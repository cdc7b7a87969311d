import type { ShellWindow } from '#shell/types/index.ts';
import type { FrontendLoad } from './frontend.ts';

export interface PreparedDesktop {
  readonly window: ShellWindow;
  readonly runtimeUrl: string;
  readonly frontendUrl: string;
}

/**
 * Brings the first window up. It shows the product's shell, inert, while the runtime may still wait for the person to
 * answer a question of the system.
 */
export async function prepareDesktopRuntime(operations: {
  readonly createWindow: () => Promise<ShellWindow>;
  readonly startRuntime: () => Promise<string>;
  readonly startFrontend: () => Promise<string>;
  readonly loadFrontend: (window: ShellWindow, options: FrontendLoad) => Promise<void>;
  readonly waitUntilReady: () => Promise<void>;
}): Promise<PreparedDesktop> {
  const [window, runtimeUrl, frontendUrl] = await Promise.all([
    operations.createWindow(),
    operations.startRuntime(),
    operations.startFrontend(),
  ]);
  await operations.loadFrontend(window, { passive: true });
  await operations.waitUntilReady();
  return { window, runtimeUrl, frontendUrl };
}
