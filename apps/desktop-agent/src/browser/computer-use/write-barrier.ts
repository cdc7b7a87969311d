// What keeps a page itself from writing while computer use looks at it.
import type { CDPSession, Page, Route, Worker } from 'playwright-core';

import { readBrowserContext } from '../safety/bounded-read.ts';
import { muteSockets } from './sockets.in-page.ts';

const READING_METHODS = ['GET', 'HEAD', 'OPTIONS'];
const WRITE_WINDOW_MS = 10_000;
const SCRIPT_PATIENCE_MS = 5000;

/** Aborts the page's requests that write or leave the origin. While it is open, writes to the origin pass. */
export function createWriteBarrier(page: Page, origin: string) {
  const everything = () => true;
  let openUntil = 0;
  let wasHit = false;
  let holding: CDPSession | undefined;

  function judge(route: Route): Promise<void> {
    const request = route.request();
    const isOwn = URL.parse(request.url())?.origin === origin;
    const isNavigation = request.isNavigationRequest();
    const mayPass = READING_METHODS.includes(request.method()) || (isOwn && Date.now() < openUntil);
    if (mayPass && (isOwn || !isNavigation)) return route.fallback();
    // What the frame of an advertiser sends in the background is no reason to stop.
    if (isOwn || (isNavigation && request.frame() === page.mainFrame())) wasHit = true;
    // Any other kind of failure would put an error page in place of the user's.
    return route.abort('aborted');
  }

  // The request may be gone by the time it is answered.
  const handler = (route: Route) => judge(route).catch(() => {});

  return {
    async install() {
      await page.route(everything, handler);
      holding = await holdNewWorkers(page);
    },
    async remove() {
      await holding?.detach().catch(() => {});
      await page.unroute(everything, handler).catch(() => {});
    },
    open() {
      openUntil = Date.now() + WRITE_WINDOW_MS;
    },
    close() {
      openUntil = 0;
    },
    wasHit: () => wasHit,
  };
}

/** Has a page's new workers wait. One could send its first request before anybody judges what it sends. */
async function holdNewWorkers(page: Page): Promise<CDPSession> {
  const session = await page.context().newCDPSession(page);
  await session.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: 'worker' }],
  });
  return session;
}

/**
 * Refuses what the page sends on WebSockets, whose messages are no requests and can only be stopped in the page. A
 * refusal is no reason to end the run: most such messages only say that the page is still there.
 */
export function createSocketBarrier(page: Page) {
  let forNewDocuments: Promise<AsyncDisposable> | undefined;

  /**
   * Mutes the sockets of a frame or worker, or gives them back. It may be gone or hang, and they must be
   * given back also after a stop.
   */
  const tell = (scope: Pick<Worker, 'evaluate'>, isMuted: boolean) =>
    readBrowserContext(() => scope.evaluate(muteSockets, isMuted).catch(() => {}), {
      timeoutMs: SCRIPT_PATIENCE_MS,
      signal: null,
    });
  const muteWorker = (worker: Worker) => tell(worker, true);
  // A frame that has loaded nothing yet would not answer.
  const scopes = () => [...page.frames().filter((frame) => frame.url()), ...page.workers()];
  const tellAll = (isMuted: boolean) => Promise.all(scopes().map((scope) => tell(scope, isMuted)));

  return {
    async install() {
      page.on('worker', muteWorker);
      forNewDocuments = page.addInitScript(muteSockets, true);
      await Promise.all([forNewDocuments, tellAll(true)]);
    },
    async remove() {
      page.off('worker', muteWorker);
      await forNewDocuments?.then((script) => script[Symbol.asyncDispose]()).catch(() => {});
      await tellAll(false);
    },
  };
}
