import { randomUUID } from 'node:crypto';
import type { Frame, SoundOptions, SoundRecording, SoundSlice, ViewSound } from '../types/index.ts';
import type { LiveView } from './live-view.ts';
import { type SoundPiece, takeSound } from './sound.in-page.ts';
import { copyWebAudio } from './web-audio.in-page.ts';

const SLICE_MS = 1_000;
const CALL_LIMIT_MS = 5_000;

/**
 * Records what a view plays. Each frame records what its own elements play. The engine could record the whole
 * page, and now and then it crashes when that is ended (`harmful-calls.ts`).
 */
export function createSound(live: LiveView): ViewSound {
  function recordSound({ sliceMs = SLICE_MS, slice }: SoundOptions): SoundRecording {
    const stopped = new AbortController();
    const ending = `ending-${randomUUID()}`;
    /**
     * The slice that each frame is still recording. Each may go at any moment, and what it has played until
     * then is kept.
     */
    const unfinished = new Map<string, SoundSlice>();

    function keep(frameId: string, piece: SoundPiece | null): void {
      const before = unfinished.get(frameId);
      unfinished.delete(frameId);
      if (before && before.from !== piece?.from) slice(before);
      if (!piece) return;
      const { from, bytes, isUnfinished } = piece;
      if (isUnfinished) unfinished.set(frameId, { from, bytes, frameId });
      else slice({ from, bytes, frameId });
    }

    async function take(frame: Frame, step: 'look' | 'cut' | 'last'): Promise<void> {
      const options = { userGesture: true, timeoutMs: CALL_LIMIT_MS };
      if (step !== 'last' && (await frame.call(isNew, [ending], options)))
        await frame.callWithAll('AudioNode', copyWebAudio, [ending]).catch(() => {});
      keep(frame.id, await frame.call(takeSound, [step], options));
      if (step === 'last') await frame.call(dispatch, [ending], options);
    }

    async function goOn(): Promise<void> {
      let cutAt = Date.now() + sliceMs;
      let isLast = false;
      while (!isLast && !live.state.current.closed) {
        isLast = stopped.signal.aborted;
        const isDue = Date.now() >= cutAt;
        if (isDue) cutAt = Date.now() + sliceMs;
        const step = isLast ? 'last' : isDue ? 'cut' : 'look';
        const frames = live.frames.all;
        await Promise.allSettled(frames.map((frame) => take(frame, step)));
        for (const id of unfinished.keys()) if (!frames.some((frame) => frame.id === id)) keep(id, null);
        if (!isLast) await pause(Math.min(sliceMs, SLICE_MS), stopped.signal);
      }
      for (const id of unfinished.keys()) keep(id, null);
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

/** Whether this recording meets the document for the first time. Runs in the page. */
function isNew(recording: string): boolean {
  const place = globalThis as { soundRecording?: string };
  const isKnown = place.soundRecording === recording;
  place.soundRecording = recording;
  return !isKnown;
}

/** Runs in the page. */
function dispatch(event: string): void {
  document.dispatchEvent(new Event(event));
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
