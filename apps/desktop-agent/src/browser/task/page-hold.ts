import type { Page } from 'playwright-core';

import { acquireNativeBrowserRenderLease, type RenderLease } from '../native/render-lease.ts';
import { createPageAutomationSession, type PageAutomationSession } from '../session/session.ts';
import { watchWriting } from './own-words.ts';
import { createReadingBarrier, type ReadingBarrier } from './reading-barrier.ts';
import { type TakenPageWatch, watchForTakenPage } from './taken-page.ts';

/** What a task holds of its page: the tools on it, and the lease that keeps it rendering. */
export interface PageHold {
  readonly session: PageAutomationSession;
  readonly lease: RenderLease;
  readonly barrier: ReadingBarrier;
  readonly taken: TakenPageWatch;
  release(): Promise<void>;
}

export async function holdPage(page: Page): Promise<PageHold> {
  // It may outlive the request that takes it, while a pause waits for the user.
  const lease = await acquireNativeBrowserRenderLease(page, null);
  const session = await createPageAutomationSession(page).catch(async (error) => {
    await lease.release();
    throw error;
  });
  const barrier = createReadingBarrier(page);
  const taken = watchForTakenPage(page);
  const stopWatching = await watchWriting(page);
  let released: Promise<void> | undefined;
  return Object.freeze({
    session,
    lease,
    barrier,
    taken,
    release() {
      taken.stop();
      released ??= Promise.all([session.close(), barrier.close(), stopWatching()])
        .then(() => {})
        .finally(lease.release);
      return released;
    },
  });
}
