import type { Page } from 'playwright-core';

import { scheduleQuietly } from '#common/schedule.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { HostLink } from './host-link.ts';
import type { RouteReply } from './route.ts';
import { sendJson } from './send-json.ts';

/** An open page, as the automation library hands it out. */
export type BrowserPage = Page;

/** The pages of a runtime: those of private sessions, or all others. */
export interface RuntimeContext {
  pages(): readonly BrowserPage[];
  newPage(): Promise<BrowserPage>;
  close(): Promise<void>;
}

/** A browser that the runtime drives. */
export interface BrowserRuntime {
  readonly context: RuntimeContext;
  readonly browser: {
    contexts(): readonly Pick<RuntimeContext, 'pages'>[];
    isConnected(): boolean;
    close(): Promise<void>;
  };
  /** The channel to the host whose tabs the pages are. */
  readonly host?: Pick<HostLink, 'present' | 'send' | 'request'>;
  readonly privateSession?: boolean;
  /** Where the browser keeps its data, when it has a folder of its own. */
  readonly profileDir?: string;
  /** The runtime made the context itself and has to close it. */
  readonly ownsContext: boolean;
  /** "native_cdp" when the pages are the host's tabs. */
  readonly sessionMode: string;
  /** Only without a host. */
  uiUrl?: string;
}

export interface PageOptions {
  /** Set for a page that a task opens for itself. */
  readonly owner?: 'task';
}

export interface BrowserLauncher {
  launch(uiUrl: string): Promise<BrowserRuntime>;
  createPage(runtime: BrowserRuntime, options?: PageOptions): Promise<BrowserPage>;
  createPrivate(shared: BrowserRuntime): Promise<BrowserRuntime>;
  closePrivate(runtime: BrowserRuntime): Promise<void>;
}

export interface BrowserRuntimes {
  /** False where there is nothing to launch. */
  readonly available: boolean;
  /** The shared browser, launched when first needed and kept. */
  getRuntime(): Promise<BrowserRuntime>;
  /** The shared browser when there is one or it is being launched. */
  currentRuntime(): Promise<BrowserRuntime | null>;
  /** The browser of private sessions, which lives while it has pages. */
  getPrivateRuntime(): Promise<BrowserRuntime>;
  /** The private browser when there is one or it is being launched. */
  currentPrivateRuntime(): Promise<BrowserRuntime | null>;
  resetPrivateRuntime(): Promise<void>;
  createPage(runtime: BrowserRuntime, options?: PageOptions): Promise<BrowserPage>;
  /** Closes what the runtime opened. */
  close(): Promise<void>;
}

export function createBrowserRuntimes(launcher: BrowserLauncher | null, uiUrl: string): BrowserRuntimes {
  let shared: Promise<BrowserRuntime> | null = null;
  let privately: Promise<BrowserRuntime> | null = null;

  async function getRuntime(): Promise<BrowserRuntime> {
    if (!launcher) throw new Error('There is no browser to drive.');
    const held = shared;
    if (held) {
      try {
        const runtime = await held;
        if (!runtime.browser.isConnected()) throw new Error('The browser is gone.');
        // The host's browser lives on without pages, and a turn that only talks must not open one.
        const needsPage = runtime.sessionMode !== 'native_cdp' && !runtime.context.pages().length;
        if (needsPage) await launcher.createPage(runtime);
        return runtime;
      } catch {
        // Whoever notices first makes room for one new launch, which the others then share.
        if (shared === held) shared = null;
      }
    }
    shared ??= launcher.launch(uiUrl);
    return shared;
  }

  async function getPrivateRuntime(): Promise<BrowserRuntime> {
    const held = privately;
    if (held) {
      const runtime = await held.catch(() => null);
      if (runtime?.context.pages().length) return runtime;
      if (privately === held) await resetPrivateRuntime();
    }
    privately ??= getRuntime().then((runtime) => launcher!.createPrivate(runtime));
    return privately;
  }

  async function resetPrivateRuntime(): Promise<void> {
    const held = privately;
    privately = null;
    const runtime = await held?.catch(() => null);
    if (runtime) await launcher!.closePrivate(runtime).catch(() => {});
  }

  const currentRuntime = async () => (await shared?.catch(() => null)) ?? null;

  async function close(): Promise<void> {
    const runtime = await currentRuntime();
    if (!runtime) return;
    await (runtime.ownsContext ? runtime.context : runtime.browser).close().catch(() => {});
  }

  return Object.freeze({
    available: launcher !== null,
    getRuntime,
    currentRuntime,
    getPrivateRuntime,
    currentPrivateRuntime: async () => (await privately?.catch(() => null)) ?? null,
    resetPrivateRuntime,
    createPage: (runtime, options) => launcher!.createPage(runtime, options),
    close,
  } satisfies BrowserRuntimes);
}

/** Shows the address in the browser's first blank page, for a runtime started by hand. */
export async function openInBrowser(browser: BrowserRuntimes, uiUrl: string): Promise<void> {
  const runtime = await browser.getRuntime();
  runtime.uiUrl = uiUrl;
  const page = runtime.context.pages()[0] ?? (await runtime.context.newPage());
  if (page.url() === 'about:blank') await page.goto(uiUrl, { waitUntil: 'domcontentloaded' });
}

const DEFAULT_RUNTIME_READY_TIMEOUT_MS = 5000;

/** The browser, if it is ready in time. Null when it takes longer; its launch goes on, and a later caller finds it. */
export async function getRuntimeWithTimeout<Runtime>(
  getRuntime: () => Promise<Runtime>,
  timeoutMs = DEFAULT_RUNTIME_READY_TIMEOUT_MS,
): Promise<Runtime | null> {
  const { promise: late, resolve } = Promise.withResolvers<null>();
  const disarm = scheduleQuietly(() => resolve(null), timeoutMs);
  try {
    return await Promise.race([getRuntime(), late]);
  } finally {
    disarm();
  }
}

export function sendRuntimeStarting(reply: RouteReply): void {
  sendJson(reply, 503, {
    ok: false,
    retryable: true,
    reason: 'browser_starting',
    error: `${BRAND_NAME}'s browser is still starting. Please try again in a moment.`,
  });
}
