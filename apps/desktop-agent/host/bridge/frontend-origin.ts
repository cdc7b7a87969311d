import type { PageView, ShellWindow } from '#shell/types/index.ts';

const LOOPBACK_HOSTS: ReadonlySet<string> = new Set(['127.0.0.1', 'localhost', '::1']);
const TAB_SHELL_TIMEOUT_MS = 30_000;

export interface FrontendSource {
  readonly url: string;
  readonly source: 'packaged';
}

/**
 * Finds out where the UI is served. Only pages from there ever get hold of the bridge, so a remote address is refused
 * before anything is loaded.
 */
export async function resolveFrontendSource(options: {
  readonly startBundled: () => Promise<string>;
}): Promise<FrontendSource> {
  const url = await options.startBundled();
  if (!isLoopbackFrontendUrl(url)) {
    throw new Error('The privileged desktop frontend must use the packaged loopback server.');
  }
  return { url, source: 'packaged' };
}

/** Settles when the UI has loaded; for a window around one torn-off tab, when the tab's shell has painted. */
export async function loadPackagedFrontend(options: {
  readonly window: ShellWindow;
  readonly url: string;
}): Promise<FrontendSource> {
  const { window, url } = options;
  if (!isLoopbackFrontendUrl(url)) {
    throw new Error('Refusing to grant the desktop bridge to a remote frontend origin.');
  }
  const load = await window.page.load(url);
  if (!load.ok) throw new Error(`${load.description} (${load.code}) loading '${url}'`);
  if (new URL(url).searchParams.get('window') === 'tab-only') await tabShellReady(window.page);
  return { url, source: 'packaged' };
}

async function tabShellReady(page: PageView): Promise<void> {
  const ready = await page
    .evaluate('globalThis.OrvanTabWindowPresentation?.ready ?? false', {
      world: 'page',
      timeoutMs: TAB_SHELL_TIMEOUT_MS,
    })
    .catch((error: unknown) => {
      if (isTimeout(error)) throw new Error('The detached tab shell did not become ready.');
      throw error;
    });
  if (ready !== true) throw new Error('The detached tab shell is unavailable.');
}

function isTimeout(error: unknown): boolean {
  return error instanceof Error && 'code' in error && error.code === 'timeout';
}

export function isLoopbackFrontendUrl(url: string): boolean {
  const host = URL.parse(url)?.hostname.replace(/^\[|\]$/g, '');
  return host !== undefined && LOOPBACK_HOSTS.has(host);
}

/** The address of one UI page. Fails when there is no frontend yet. */
export function frontendSurfaceUrl(frontendUrl: string, path = '/'): string {
  const url = new URL(frontendUrl);
  url.pathname = `/${path.replace(/^\/+/, '')}`;
  url.search = '';
  url.hash = '';
  return url.href;
}

export function frontendSurfaceMatches(value: string, frontendUrl: string, path?: string): boolean {
  const shown = URL.parse(value);
  if (!shown || !URL.canParse(frontendUrl)) return false;
  const expected = new URL(frontendSurfaceUrl(frontendUrl, path));
  return shown.origin === expected.origin && shown.pathname === expected.pathname;
}

/**
 * Whether an address is the UI's. False for anything that has no address to compare, so nothing is trusted before the
 * UI is served.
 */
export function isFrontendAddress(value: string, frontendUrl: string): boolean {
  const origin = URL.parse(value)?.origin;
  return origin !== undefined && origin !== 'null' && origin === URL.parse(frontendUrl)?.origin;
}
