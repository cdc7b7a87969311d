import { pause } from '#common/schedule.ts';
import type { PageView } from '#shell/types/index.ts';
import { pageHasLiveState } from './live-state.in-page.ts';

const MOST_FRAMES = 32;

/**
 * The questions that pages have yet to answer. A page that hangs is asked once, however often somebody wants
 * to know.
 */
const running = new WeakMap<
  PageView,
  { readonly includeMedia: boolean; readonly answer: Promise<boolean> }
>();

/** Whether a page can be unloaded without loss: only when every frame has said so. Undefined when none did in time. */
export function canReclaimPage(
  view: PageView,
  limitMs = 400,
  { includeMedia = true } = {},
): Promise<boolean | undefined> {
  const probe = running.get(view) ?? {
    includeMedia,
    answer: askFrames(view, includeMedia).finally(() => running.delete(view)),
  };
  running.set(view, probe);
  if (probe.includeMedia !== includeMedia) return Promise.resolve(false);
  return Promise.race([probe.answer, pause(limitMs).then(() => undefined)]);
}

async function askFrames({ frames }: PageView, includeMedia: boolean): Promise<boolean> {
  if (frames.length === 0 || frames.length > MOST_FRAMES) return false;
  const answers = await Promise.allSettled(
    frames.map((frame) => frame.call(pageHasLiveState, [includeMedia])),
  );
  return answers.every((answer) => answer.status === 'fulfilled' && answer.value === false);
}
