import type { Page } from 'playwright-core';

import { hostOf } from './attached-pages.ts';
import { nativeBrowserTargetId } from './page-targets.ts';

/** How long the host may take to answer: longer than it waits for a busy page. */
const ANSWER_TIMEOUT_MS = 3000;

/** Whether a tab holds what was written or chosen there and not sent yet. Without an answer it may. */
export async function isFilledIn(page: Page): Promise<boolean> {
  const host = hostOf(page);
  if (!host?.present) return false;
  const targetId = await nativeBrowserTargetId(page, { refresh: true });
  if (!targetId) return true;
  const answer = await host
    .request('orvan-browser:is-filled-in', { targetId }, ANSWER_TIMEOUT_MS)
    .catch(() => null);
  return answer?.isFilledIn ?? true;
}
