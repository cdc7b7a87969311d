// How a replay waits: as a person does, who goes on once the page has come to rest.
import { type PageTraffic, pauseUnlessCancelled } from '../../browser/contract.ts';
import { getRequestCancellationSignal } from '../../execution/request-cancellation.ts';

/** How long a replay waits for something, in milliseconds. */
export const PATIENCE = Object.freeze({
  element: 8000,
  navigation: 5000,
  slowSite: 30_000,
  newPage: 1500,
  /** What a page needs to ask for something: after a click or a key, after typing, and after the last step. */
  reaction: 150,
  typing: 600,
  settling: 1000,
  /** What it needs until that has come, and then until it is shown. */
  answers: 10_000,
  showing: 200,
});
export type Patience = Record<keyof typeof PATIENCE, number>;

/** Looks until something is found or the time is up. */
export async function poll<Found>(
  timeoutMs: number,
  intervalMs: number,
  look: () => Found | null | undefined | Promise<Found | null>,
): Promise<Found | null> {
  const deadline = performance.now() + timeoutMs;
  for (;;) {
    const found = await look();
    const left = deadline - performance.now();
    if (found || left <= 0) return found || null;
    await pause(Math.max(1, Math.min(intervalMs, left)));
  }
}

/**
 * Waits until a part of the page is at rest. A list that is drawn anew, or a form that gets its values late, undoes
 * what was written into it before.
 */
export async function comeToRest(
  traffic: PageTraffic | undefined,
  { answers, showing }: Patience,
  reactionMs: number,
): Promise<void> {
  await pause(reactionMs);
  if (!traffic) return;
  const deadline = performance.now() + answers;
  const isQuiet = () => !traffic.isAwaited && !traffic.isLoading;
  while (!isQuiet()) {
    if (!(await poll(deadline - performance.now(), 50, isQuiet))) return traffic.giveUp();
    // What has come may ask for more.
    await pause(showing);
  }
}

const pause = (ms: number) => pauseUnlessCancelled(ms, getRequestCancellationSignal());
