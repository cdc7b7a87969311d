import type { CDPSession, Page, Request, Response } from 'playwright-core';

export type PageTraffic = ReturnType<typeof createPageTraffic>;

/** What pages ask of servers: what is still to come, and which files were downloaded. */
export function createPageTraffic() {
  const pages = new Set<Page>();
  const awaited = new Set<Request>();
  const loading = new Set<Request>();
  const documents = new WeakMap<Request, Response>();
  /** The names of the files by their addresses. */
  const downloads = new Map<string, string>();
  const sessions: Promise<CDPSession | null>[] = [];
  const neverAnswered = new Set<string>();
  const placeOf = (request: Request) => request.url().replace(/[?#].*/s, '');

  function asked(request: Request): void {
    const isForContent = /^(fetch|xhr)$/.test(request.resourceType());
    if (isForContent && !neverAnswered.has(placeOf(request))) awaited.add(request);
    if (request.isNavigationRequest() && !request.frame().parentFrame()) loading.add(request);
  }
  async function askedBefore(page: Page): Promise<void> {
    for (const request of await page.requests())
      if (!request.existingResponse() && !request.failure()) asked(request);
  }
  function answered(response: Response): void {
    const hasContent = response.ok() && response.status() !== 204 && response.status() !== 205;
    if (hasContent && response.request().isNavigationRequest()) documents.set(response.request(), response);
  }
  function ended(request: Request): void {
    awaited.delete(request);
    loading.delete(request);
  }
  function failed(request: Request): void {
    ended(request);
    // The browser saves what it doesn't show, and leaves the page as it is.
    const file = documents.get(request);
    if (file && !downloads.has(file.url())) downloads.set(file.url(), fileName(file));
  }
  /** Hears of the files that a page has saved without going to their address: by a link made for that, or of its own data. */
  async function hearOfFiles(page: Page): Promise<CDPSession> {
    const session = await page.context().newCDPSession(page);
    const begun = new Map<string, string>();
    session.on('Page.downloadWillBegin', ({ guid, url, suggestedFilename }) => {
      begun.set(guid, url);
      downloads.set(url, suggestedFilename);
    });
    // It broke off, or somebody stopped it.
    session.on('Page.downloadProgress', ({ guid, state }) => {
      if (state === 'canceled') downloads.delete(begun.get(guid) ?? '');
    });
    await session.send('Page.enable');
    return session;
  }

  return Object.freeze({
    get downloads(): readonly string[] {
      return [...downloads.values()];
    },
    get isAwaited() {
      return awaited.size > 0;
    },
    /** Whether a page is on its way to another address. */
    get isLoading() {
      return loading.size > 0;
    },
    /**
     * Forgets the requests from before an action. Some pages always wait for news. What they asked before an
     * action doesn't belong to it.
     */
    beginAction: () => awaited.clear(),
    /** Stops waiting. What has not come by now is taken for such news, and is not waited for again. */
    giveUp(): void {
      for (const request of awaited) neverAnswered.add(placeOf(request));
      awaited.clear();
    },
    follow(page: Page): void {
      if (pages.has(page)) return;
      pages.add(page);
      page.on('request', asked).on('response', answered);
      page.on('requestfinished', ended).on('requestfailed', failed);
      void askedBefore(page).catch(() => {});
      sessions.push(hearOfFiles(page).catch(() => null));
    },
    stop(): void {
      for (const page of pages) {
        page.off('request', asked).off('response', answered);
        page.off('requestfinished', ended).off('requestfailed', failed);
      }
      for (const opening of sessions) void opening.then((session) => session?.detach()).catch(() => {});
    },
  });
}

function fileName(file: Response): string {
  const { 'content-disposition': disposition = '' } = file.headers();
  const named = /filename\s*=\s*(?:"([^"]*)"|([^;]+))/i.exec(disposition);
  return (named?.[1] ?? named?.[2])?.trim() || new URL(file.url()).pathname.split('/').at(-1) || 'a file';
}
