import type { BrowserPageSessionState } from '../../contracts/tabs/pages/browser-page-session.ts';

const LIMIT_MS = 15_000;
/** How long a page must have rested. It may say that it has loaded before its last redirect. */
const SETTLE_MS = 650;

/** Settles once the tab is on screen and has stayed at one address of the requested site for a while. */
export function waitForAutoBrowseTabReady(
  browser: Pick<BrowserPageSessionState, 'snapshot' | 'subscribe'>,
  tabId: string,
  requestedUrl: string,
  limitMs = LIMIT_MS,
): Promise<{ readonly viewId: string; readonly url: string }> {
  const { promise, resolve, reject } = Promise.withResolvers<{ viewId: string; url: string }>();
  let observed = '';
  let settling: ReturnType<typeof setTimeout> | undefined;

  function readyAddress(): string {
    const { activeBrowserViewId, openBrowserPageState } = browser.snapshot();
    const tab = openBrowserPageState.find(({ id }) => id === tabId);
    const isReady = tab && activeBrowserViewId === tabId && !tab.loading;
    return isReady && isSameSite(requestedUrl, tab.url) ? tab.url : '';
  }

  function follow(): void {
    const url = readyAddress();
    if (url === observed) return;
    observed = url;
    clearTimeout(settling);
    if (url)
      settling = setTimeout(() => readyAddress() === url && resolve({ viewId: tabId, url }), SETTLE_MS);
  }

  if (!tabId) reject(new Error('The destination tab is unavailable'));
  const limit = setTimeout(() => reject(new Error('The destination tab did not become ready')), limitMs);
  const stop = browser.subscribe(follow);
  follow();
  return promise.finally(() => {
    clearTimeout(settling);
    clearTimeout(limit);
    stop();
  });
}

/** Whether the page shown is of the requested site. That may lead from its bare name to its "www." one. */
function isSameSite(requested: string, shown: string): boolean {
  const [wanted, there] = [URL.parse(requested), URL.parse(shown)];
  if (!wanted || !there) return shown !== '';
  const placeOf = ({ protocol, hostname, port }: URL) =>
    [protocol, hostname.replace(/^www\./, ''), port].join();
  return placeOf(wanted) === placeOf(there);
}
