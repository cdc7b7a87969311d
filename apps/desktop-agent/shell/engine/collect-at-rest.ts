import type { EngineSession } from './connection.ts';

const LOOK_EVERY_MS = 5_000;
/**
 * How much a page at rest may add to its memory. A page in which nothing happens uses no more than this
 * between two looks.
 */
const AT_REST_BYTES = 64 * 1024;
/**
 * The least garbage that is worth collecting. For less, the page isn't held up: it stands still for a moment.
 */
const WORTHWHILE_BYTES = 2 * 1024 * 1024;

/**
 * Has a page's garbage collected once, when it has come to rest after a lot of work. Left to itself the engine keeps
 * megabytes of it for as long as a page is visible, and a window's own pages always are.
 */
export function collectAtRest(page: Pick<EngineSession, 'send' | 'closed'>): void {
  let [before, afterCollecting] = [0, 0];
  lookLater();

  function lookLater(): void {
    setTimeout(async () => {
      if (page.closed) return;
      // One that is about to go need not answer.
      await look().catch(() => {});
      lookLater();
    }, LOOK_EVERY_MS).unref();
  }

  async function look(): Promise<void> {
    const used = await usedBytes();
    const rests = Math.abs(used - before) < AT_REST_BYTES;
    before = used;
    if (!rests || used - afterCollecting < WORTHWHILE_BYTES) return;
    await page.send('HeapProfiler.collectGarbage');
    before = afterCollecting = await usedBytes();
  }

  async function usedBytes(): Promise<number> {
    return (await page.send('Runtime.getHeapUsage')).usedSize;
  }
}
