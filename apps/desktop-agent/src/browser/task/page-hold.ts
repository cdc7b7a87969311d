import type { Page } from 'playwright-core';

import { withHelper } from '#shared/browser/with-helper.ts';
import { acquireNativeBrowserRenderLease, type RenderLease } from '../native/render-lease.ts';
import { inFrames, readBrowserContext } from '../safety/bounded-read.ts';
import { createPageAutomationSession, type PageAutomationSession } from '../session/session.ts';
import { leaveUnasked } from './forms.in-page.ts';
import { findOpenEditor, keepEditorOpen, takeBackText, takeBackWhenLeft } from './open-editors.in-page.ts';
import { watchWriting } from './own-words.ts';
import { createReadingBarrier, type ReadingBarrier } from './reading-barrier.ts';
import { type TakenPageWatch, watchForTakenPage } from './taken-page.ts';

/** What a task holds of its page: the tools on it, and the lease that keeps it rendering. */
export interface PageHold {
  readonly session: PageAutomationSession;
  readonly lease: RenderLease;
  readonly barrier: ReadingBarrier;
  readonly taken: TakenPageWatch;
  /**
   * Loads the page anew. Its scripts have taken note of a press whose request was held, and would send it with whatever
   * is saved next. False where it can't be loaded.
   */
  undoPress(): Promise<boolean>;
  /**
   * Puts back what stood in the cell that the task has typed into last, or the title, as the page would save the new text
   * later. False where there is none, or the person has written there.
   */
  takeBackText(where: 'cell' | 'title'): Promise<boolean>;
  /** Whether that happens, too, when the person goes on from the cell while they are asked about it. */
  guardText(isAsked: boolean): Promise<void>;
  release(): Promise<void>;
}

const RELOAD_TIMEOUT_MS = 5000;

/** Loads the page anew after a press of the task, which is all that it may take for unsaved. False when that failed. */
export async function reloadUnasked(
  page: Page,
  options: NonNullable<Parameters<Page['reload']>[0]>,
): Promise<boolean> {
  // Also for a task that was stopped.
  await readBrowserContext(() => page.evaluate(leaveUnasked).catch(() => null), { signal: null });
  return page.reload(options).then(Boolean, () => false);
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
  const takeBack = withHelper(findOpenEditor, takeBackText);
  let released: Promise<void> | undefined;
  return Object.freeze({
    session,
    lease,
    barrier,
    taken,
    async undoPress() {
      // A page that came as the answer to a form would send that again.
      await barrier.arm('reading');
      return reloadUnasked(page, { waitUntil: 'commit', timeout: RELOAD_TIMEOUT_MS });
    },
    async takeBackText(where: 'cell' | 'title') {
      return (await inFrames(page, (frame) => frame.evaluate(takeBack, { where }))).includes(true);
    },
    async guardText(isAsked: boolean) {
      const guard = withHelper(takeBack, takeBackWhenLeft);
      await inFrames(page, (frame) => frame.evaluate(guard, isAsked));
    },
    release() {
      taken.stop();
      const keepOpen = () =>
        inFrames(page, (frame) => frame.evaluate(withHelper(findOpenEditor, keepEditorOpen)));
      released ??= Promise.all([session.close(), barrier.close(), stopWatching(), keepOpen()])
        .then(() => {})
        .finally(lease.release);
      return released;
    },
  });
}
