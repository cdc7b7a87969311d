import type { ShellPresentation, StartupGlobal } from '../../contracts/globals/host.ts';
import { keepEarlyTyping } from './early-typing.ts';
import { fetchAhead, loadScript } from './load-script.ts';
import { findReadinessBanner, type StartupStatus } from './readiness-banner.ts';

const POLL_MS = 500;
const PATIENCE_MS = 2_500;

export interface ReadinessSources {
  readonly startup?: StartupGlobal;
  readonly presentation?: Pick<ShellPresentation, 'ready'>;
  readonly load?: typeof loadScript;
}

/**
 * Keeps the shell hidden until the runtime can answer and the page's scripts have drawn the first screen.
 * When that takes long or fails, a banner says so: nobody looks at an empty window for ever.
 */
export function initializeRuntimeReadiness(page: Window, sources: ReadinessSources = {}): void {
  const { startup, presentation, load = loadScript } = sources;
  const { document } = page;
  const root = document.documentElement;
  const found = findReadinessBanner(document, root.dataset.brandName || 'The app');
  if (!found) return;
  const banner = found;

  const shell = document.querySelector<HTMLElement>('main.app');
  const parameters = new URLSearchParams(page.location.search);
  const isPassive = parameters.get('runtime-passive') === '1';
  const isInternalDocument = Boolean(parameters.get('orvanta-document'));
  const startedAt = Date.now();
  let hasSettled = false;
  let hasOpened = false;
  let nextPoll: ReturnType<typeof setTimeout> | undefined;
  let scripts: NodeListOf<HTMLScriptElement> | undefined;

  setShellReady(false);
  const writeTyped = keepEarlyTyping(page, { handsOn: isPassive });
  banner.onRetry(async () => {
    await banner.whileRetrying(async () => startup?.retry?.()).catch(() => {});
    void poll();
  });
  if (isInternalDocument || !startup?.status) void openApplication();
  else {
    void poll();
    startup.opening?.().then(poll, () => {});
    // The first frame comes before them. Then the engine has them compiled by the time that the runtime is ready. A
    // window that is not shown yet draws no frame, and its page has time for them at once.
    if (isPassive) return;
    if (document.hidden) fetchScripts();
    else page.requestAnimationFrame(() => setTimeout(fetchScripts));
  }

  async function poll(): Promise<void> {
    if (hasSettled) return;
    try {
      const status = await startup?.status?.();
      if (!hasSettled) hasSettled = follow(status ?? {});
    } catch {
      // The host may be between two runtimes; the next answer tells.
    }
    clearTimeout(nextPoll);
    if (!hasSettled) nextPoll = setTimeout(poll, POLL_MS);
  }

  /** True when there is nothing left to wait for. */
  function follow(status: StartupStatus): boolean {
    if (status.state === 'ready') {
      if (isPassive) banner.hide();
      else void openApplication();
      return true;
    }
    setShellReady(false);
    if (Date.now() - startedAt < PATIENCE_MS) banner.hide();
    // The host replaces a runtime that died by itself: nobody has to do anything.
    else banner.show(status.code === 'RUNTIME_STATUS_UNAVAILABLE' ? {} : status);
    return false;
  }

  async function openApplication(): Promise<void> {
    if (hasOpened) return;
    hasOpened = true;
    // Slow scripts are waited for like a slow runtime. An internal document says so itself.
    const patience = PATIENCE_MS - (Date.now() - startedAt);
    const late = isInternalDocument ? undefined : setTimeout(() => banner.show({}), patience);
    try {
      await runScripts();
      if (!isInternalDocument) {
        await startup?.initialized?.();
        await presentation?.ready;
      }
      clearTimeout(late);
      banner.hide();
      setShellReady(true);
      writeTyped();
    } catch (failure) {
      clearTimeout(late);
      setShellReady(false);
      root.dataset.startupFailed = 'true';
      banner.show({ state: 'permanent_error', message: failure instanceof Error ? failure.message : '' });
    }
  }

  function fetchScripts(): void {
    if (scripts) return;
    scripts = document.querySelectorAll<HTMLScriptElement>('script[data-runtime-script]');
    fetchAhead(document, scripts);
  }

  /** One after another: each may use the globals of those before it. */
  async function runScripts(): Promise<void> {
    fetchScripts();
    for (const { src, dataset } of scripts ?? []) {
      await load(page, src, { mustRun: dataset.runtimeScript === 'essential' });
    }
  }

  function setShellReady(isReady: boolean): void {
    root.classList.toggle('is-runtime-pending', !isReady);
    if (shell) shell.inert = !isReady;
  }
}
