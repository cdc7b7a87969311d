import type { Page } from 'playwright-core';

import { pauseUnlessCancelled } from '../safety/bounded-read.ts';
import { hostOf } from './attached-pages.ts';
import { nativeBrowserTargetId } from './page-targets.ts';

const ANSWER_TIMEOUT_MS = 1000;
const LOOK_AGAIN_MS = 100;

/**
 * Waits while the person chooses from what is saved for a field of the page. A step there would close the list, and the
 * Enter that was to choose from it would come to nothing.
 */
export async function untilChosen(page: Page, signal: AbortSignal | null | undefined): Promise<void> {
  const host = hostOf(page);
  const targetId = host?.present && (await nativeBrowserTargetId(page));
  if (!host || !targetId) return;
  const ask = () =>
    host.request('orvan-browser:is-choosing', { targetId }, ANSWER_TIMEOUT_MS).catch(() => null);
  while ((await ask())?.isChoosing) await pauseUnlessCancelled(LOOK_AGAIN_MS, signal);
}
