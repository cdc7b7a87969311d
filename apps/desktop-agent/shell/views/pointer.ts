import type { SeenPointer } from '../pages/observer.in-page.ts';
import { POINTER } from '../pages/page-program.ts';
import type { Point } from '../types/index.ts';
import type { LiveView } from './live-view.ts';

const PATIENCE_MS = 100;

/** Where the pointer is. The engine tells nobody; the pages that can be seen know where they last saw it. */
export async function findPointer(views: readonly LiveView[]): Promise<Point | undefined> {
  const visible = views.filter((live) => live.ready && live.state.current.visible);
  const seen = await Promise.all(
    visible.flatMap((live) =>
      live.frames.all.map((frame) =>
        frame.evaluate(`globalThis.${POINTER}`, { timeoutMs: PATIENCE_MS }).catch(() => undefined),
      ),
    ),
  );
  const newest = (seen as (SeenPointer | undefined)[])
    .filter((pointer) => pointer !== undefined)
    .reduce<SeenPointer | undefined>((last, next) => (last && last.at > next.at ? last : next), undefined);
  return newest && { x: newest.x, y: newest.y };
}
