// What these drivers do inside the running host. Each function is sent there as text and sees nothing else of this file.
import type { Bounds, Size } from '#shell/types/index.ts';
import type { RunningHost } from '../harness/host.ts';
import type { InstalledBuild } from '../harness/system.ts';

/** The UI opens links and takes clicks once it has painted, and in a window that nobody sees it paints nothing by itself. */
export async function whilePainting<Result>(
  host: RunningHost,
  action: () => Promise<Result>,
): Promise<Result> {
  await host.run(async ({ shell }) => {
    const ends = await Promise.all(shell.windows.all.map(({ page }) => page.keepRendering()));
    const endPainting = () => {
      for (const end of ends) end();
    };
    Object.assign(globalThis, { endPainting });
  });
  try {
    return await action();
  } finally {
    // It may have failed because the host is gone.
    await host.run(() => (globalThis as { endPainting?: () => void }).endPainting?.()).catch(() => {});
  }
}

export function readCommandLine(host: RunningHost): Promise<readonly string[]> {
  return host.run(() => process.argv);
}

/**
 * Starts the application a second time, with an address to open, as the system does for a link. That one must hand it
 * over and end; one that stays is ended when the time is over.
 */
export function launchAgain(
  host: RunningHost,
  { entry }: InstalledBuild,
  { url, timeoutMs }: { readonly url: string; readonly timeoutMs: number },
): Promise<void> {
  return host.run(
    async (_, { args, timeout }) => {
      const { spawn } = process.getBuiltinModule('node:child_process');
      const { once } = process.getBuiltinModule('node:events');
      const limit = { timeout, killSignal: 'SIGKILL' } as const;
      const second = spawn(process.execPath, args, { stdio: 'ignore', ...limit });
      const [status, signal] = await once(second, 'exit');
      if (signal) throw new Error('The second launch did not leave its link to the first');
      if (status !== 0) throw new Error(`The second launch ended with status ${status}`);
    },
    { args: [...entry, url], timeout: timeoutMs },
  );
}

/** On the host's next turn, so that the answer to this comes first. */
export function closeAllWindows(host: RunningHost): Promise<void> {
  return host.run(({ shell }) => {
    setTimeout(() => {
      for (const window of shell.windows.all) void window.close();
    });
  });
}

export interface WindowLook {
  readonly bounds: Bounds;
  readonly visible: boolean;
  readonly focused: boolean;
}

function lookAt(host: RunningHost, windowId: number): Promise<WindowLook> {
  return host.run(({ shell }, id) => {
    const window = shell.windows.all.find((one) => one.id === id);
    if (!window) throw new Error('Owned main window closed');
    const { bounds, visible, focused } = window.state;
    // A page in a hidden window takes itself for active, and so does every page where there is no display.
    return { bounds, visible, focused: focused && visible && process.env.ORVAN_HEADLESS !== '1' };
  }, windowId);
}

/** Tells how the window was before. */
export async function showInactive(host: RunningHost, windowId: number): Promise<WindowLook> {
  const before = await lookAt(host, windowId);
  await host.run(
    ({ shell }, id) => shell.windows.all.find((one) => one.id === id)?.show({ focus: false }),
    windowId,
  );
  return before;
}

/** Writes a picture of the window's page to a file, without showing the window. */
export async function capturePage(
  host: RunningHost,
  windowId: number,
  { file, timeoutMs }: { readonly file: string; readonly timeoutMs: number },
): Promise<WindowLook & { readonly image: Size }> {
  const image = await host.run(
    async ({ shell }, asked) => {
      const window = shell.windows.all.find(({ id }) => id === asked.windowId);
      if (!window) throw new Error('Owned main window closed');
      const { bytes, width, height } = await window.page.capture({ timeoutMs: asked.timeoutMs });
      await process.getBuiltinModule('node:fs/promises').writeFile(asked.file, bytes);
      return { width, height };
    },
    { windowId, file, timeoutMs },
  );
  return { ...(await lookAt(host, windowId)), image };
}

/** Fails unless the page of this address has the driver's cookie, which it gets first when `sets` says so. */
export function checkCookie(host: RunningHost, url: string, sets: boolean): Promise<void> {
  return host.run(
    async ({ shell }, asked) => {
      const view = shell.views.all.find(({ state }) => state.url === asked.url);
      if (!view) throw new Error('No page shows the address');
      const { cookies } = shell.partitions.get(view.partition);
      const cookie = { url: asked.url, name: 'release_continuity', value: 'synthetic-129' };
      if (asked.sets) await cookies.set({ ...cookie, expires: Date.now() / 1_000 + 3_600 });
      const kept = await cookies.get({ url: cookie.url, name: cookie.name });
      if (!kept.some(({ value }) => value === cookie.value)) throw new Error('The cookie is gone');
    },
    { url, sets },
  );
}
