import { pause } from '#common/schedule.ts';
import type { PageView } from '#shell/types/index.ts';

const LOOK_AGAIN_MS = 5;

/**
 * Waits until the keyboard has left a view, or `handOver` has ended without that. Hidden before, the view would leave it
 * to the window's page, in the midst of a word, and for as long as the next page is too busy to take it.
 */
export async function untilKeyboardLeaves(
  view: Pick<PageView, 'state'>,
  handOver: Promise<unknown>,
): Promise<void> {
  let isOver = false;
  const end = () => (isOver = true);
  handOver.then(end, end);
  while (view.state.focused && !isOver) await pause(LOOK_AGAIN_MS);
}
