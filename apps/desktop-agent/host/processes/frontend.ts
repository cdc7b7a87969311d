import { pause } from '#common/schedule.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import { loadPackagedFrontend, resolveFrontendSource } from '../bridge/frontend-origin.ts';
import type { FrontendServer } from './frontend-server.ts';

/** The UI's pages, as the host loads them into its windows. */
export interface Frontend {
  /** Empty while nobody serves them; no page counts as ours then. */
  readonly frontendUrl: string;
  startFrontendServer(): Promise<string>;
  /** Settles when pages may open the application. Before that they show themselves and wait. */
  readonly opening: Promise<void>;
  readonly mayOpen: boolean;
  letPagesOpen(): void;
  /** Fails when several tries have. A load that a later one of the same window overtakes ends with that one. */
  loadFrontend(window: ShellWindow, options?: FrontendLoad): Promise<void>;
  /** The window's page has said that it can be told where to go. Holds until it is loaded again. */
  markNavigationReady(window: ShellWindow): void;
  isNavigationReady(window: ShellWindow): boolean;
  onNavigationReady(listener: () => void): void;
  /** Settles when that has happened for the first time. */
  readonly firstNavigation: Promise<void>;
}

export interface FrontendLoad {
  /** The page shows itself but lets nobody act: the profile is not open yet. */
  readonly passive?: boolean;
  /** For a window around one torn-off tab. */
  readonly tabOnly?: boolean;
}

const MOST_TRIES = 3;
/**
 * How long to wait before a window is loaded again. By then the host has heard of a page server, or an
 * engine, whose end made the last try fail.
 */
const NEXT_TRY_MS = 500;
/** How long a window may take to open, on a busy machine. */
const OPENING_LIMIT_MS = 30_000;
const LOOK_AGAIN_MS = 20;

/** Settles when the window's page can be told where to go, also when that is being loaded again. */
export async function untilOpen(
  window: ShellWindow,
  frontend: Pick<Frontend, 'isNavigationReady'>,
): Promise<void> {
  const end = performance.now() + OPENING_LIMIT_MS;
  while (!frontend.isNavigationReady(window) && !window.state.closed && performance.now() < end)
    await pause(LOOK_AGAIN_MS);
}

export function createFrontend(server: FrontendServer): Frontend {
  const navigationReady = new WeakSet<ShellWindow>();
  const readyListeners: (() => void)[] = [];
  const latestLoads = new WeakMap<ShellWindow, Promise<void>>();
  const opening = Promise.withResolvers<void>();
  const firstNavigation = Promise.withResolvers<void>();
  let mayOpen = false;

  async function startFrontendServer(): Promise<string> {
    return (await resolveFrontendSource({ startBundled: server.startBundledFrontendServer })).url;
  }

  async function loadFrontend(window: ShellWindow, options: FrontendLoad = {}): Promise<void> {
    navigationReady.delete(window);
    const load: Promise<void> = keepTrying(window, options, () => latestLoads.get(window) !== load);
    latestLoads.set(window, load);
    await lastLoad(window);
  }

  async function lastLoad(window: ShellWindow): Promise<void> {
    const load = latestLoads.get(window);
    const isOvertaken = () => latestLoads.get(window) !== load;
    try {
      await load;
    } catch (error) {
      if (!isOvertaken()) throw error;
    }
    if (isOvertaken()) await lastLoad(window);
  }

  async function keepTrying(
    window: ShellWindow,
    options: FrontendLoad,
    isOvertaken: () => boolean,
  ): Promise<void> {
    for (let tries = 1; ; tries += 1) {
      // Whoever hears of its return may begin a load of their own.
      await server.absence;
      if (isOvertaken()) return;
      try {
        return await begin(window, options);
      } catch (error) {
        if (tries === MOST_TRIES || window.state.closed) throw error;
        await pause(NEXT_TRY_MS);
      }
    }
  }

  async function begin(
    window: ShellWindow,
    { passive = false, tabOnly = false }: FrontendLoad,
  ): Promise<void> {
    const url = new URL(await startFrontendServer());
    if (passive) url.searchParams.set('runtime-passive', '1');
    // Its load ends only when it is drawn, which a passive page never is.
    else if (tabOnly) url.searchParams.set('window', 'tab-only');
    await loadPackagedFrontend({ window, url: url.href });
  }

  return Object.freeze({
    get frontendUrl() {
      return server.bundledFrontendUrl ?? '';
    },
    startFrontendServer,
    opening: opening.promise,
    get mayOpen() {
      return mayOpen;
    },
    letPagesOpen() {
      mayOpen = true;
      opening.resolve();
    },
    loadFrontend,
    markNavigationReady(window: ShellWindow) {
      navigationReady.add(window);
      // The page may also be reloaded without `loadFrontend`.
      const stop = window.page.on('committed', ({ mainFrame }) => {
        if (!mainFrame) return;
        navigationReady.delete(window);
        stop();
      });
      for (const listener of readyListeners) listener();
      firstNavigation.resolve();
    },
    isNavigationReady: (window: ShellWindow) => navigationReady.has(window) && !window.page.state.crashed,
    firstNavigation: firstNavigation.promise,
    onNavigationReady: (listener: () => void) => void readyListeners.push(listener),
  });
}
