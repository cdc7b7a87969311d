import type { Frame, SoundOptions, SoundRecording, ViewSound } from '../types/index.ts';
import type { LiveView } from './live-view.ts';
import { cutSoundSlice } from './sound.in-page.ts';

const SLICE_MS = 1_000;
const CUT_LIMIT_MS = 5_000;

/**
 * Each frame records what its own elements play. The engine could record the whole page, and now and then it crashes
 * when that is ended (`harmful-calls.ts`).
 */
export function createSound(live: LiveView): ViewSound {
  function recordSound({ sliceMs = SLICE_MS, slice }: SoundOptions): SoundRecording {
    const stopped = new AbortController();

    async function cut(frame: Frame, isLast: boolean): Promise<void> {
      const options = { userGesture: true, timeoutMs: CUT_LIMIT_MS };
      const piece = await frame.call(cutSoundSlice, [isLast], options);
      if (piece) slice({ ...piece, frameId: frame.id });
    }

    async function goOn(): Promise<void> {
      while (!live.state.current.closed) {
        const isLast = stopped.signal.aborted;
        // A frame may go at any moment, and the others play on.
        await Promise.allSettled(live.frames.all.map((frame) => cut(frame, isLast)));
        if (isLast) return;
        await pause(sliceMs, stopped.signal);
      }
    }

    const work = goOn();
    return Object.freeze({
      stop() {
        stopped.abort();
        return work;
      },
    });
  }

  return { recordSound };
}

function pause(ms: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(done, ms);
    signal.addEventListener('abort', done, { once: true });
    if (signal.aborted) done();
    function done(): void {
      clearTimeout(timer);
      signal.removeEventListener('abort', done);
      resolve();
    }
  });
}
