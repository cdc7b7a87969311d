import type { CDPSession, Page } from 'playwright-core';

import { codedError } from '#shared/coded-error.ts';

/** Notices when the person opens something else in the tab in which a task works. The new page is not the task's. */
export interface TakenPageWatch {
  /** Begins with the first call. */
  start(): void;
  /** To be told around every input, which may lead elsewhere. One that opens an address looks as if the person did. */
  noteInput(input?: { readonly opensAddress: boolean }): void;
  /** Throws once the tab is the person's again. */
  check(): void;
  stop(): void;
}

export const TAKEN_PAGE = 'browser_page_taken';

/**
 * How long a press may take to have a consequence. A page may check a form for a while before it sends it.
 */
const CONSEQUENCE_MS = 10_000;
const PRESSED = ['anchorClick', 'formSubmissionGet', 'formSubmissionPost'];

export function watchForTakenPage(page: Page): TakenPageWatch {
  let session: Promise<CDPSession> | undefined;
  let lastInput = 0;
  let opens = false;
  let isTaken = false;
  /** Why the page itself wants to go elsewhere. Missing for an address, a bookmark and "Back". */
  let reason: string | null = null;
  /** Where it wanted to go. After a failure or a crash the host loads that again. */
  let wanted = '';

  async function listen(opening: Promise<CDPSession>): Promise<void> {
    const protocol = await opening;
    const { frameTree } = await protocol.send('Page.getFrameTree');
    let asksAfterInput = false;
    protocol.on('Page.javascriptDialogOpening', () => {
      asksAfterInput = Date.now() - lastInput <= CONSEQUENCE_MS;
    });
    // What the input leads to waits for the answer, however long the person thinks.
    protocol.on('Page.javascriptDialogClosed', () => {
      if (asksAfterInput) lastInput = Date.now();
    });
    protocol.on('Page.frameRequestedNavigation', (request) => {
      if (request.frameId !== frameTree.frame.id) return;
      reason = request.reason;
      wanted = request.url;
    });
    protocol.on('Page.frameStartedNavigating', ({ frameId, navigationType, url }) => {
      if (frameId !== frameTree.frame.id || !/^(?:history)?differentDocument$/i.test(navigationType)) return;
      const isAgain = url === wanted || url === page.url();
      const isPersons = reason
        ? PRESSED.includes(reason) && Date.now() - lastInput > CONSEQUENCE_MS
        : !opens && !isAgain;
      isTaken ||= isPersons;
      reason = null;
      wanted = url;
    });
    await protocol.send('Page.enable');
  }

  return {
    start() {
      if (session) return;
      session = page.context().newCDPSession(page);
      listen(session).catch(() => {});
    },
    noteInput({ opensAddress } = { opensAddress: false }) {
      lastInput = Date.now();
      opens = opensAddress;
    },
    check() {
      if (isTaken)
        throw codedError(TAKEN_PAGE, 'You opened another page in this tab, so the task ended there.');
    },
    stop() {
      session?.then((protocol) => protocol.detach()).catch(() => {});
    },
  };
}
