import type { EngineSession } from '../engine/connection.ts';
import { hasCode, ignoreGone, shellError } from '../engine/errors.ts';
import type { Outcome, SoundOptions, SoundRecording, SoundSlice, ViewSound } from '../types/index.ts';
import type { LiveView } from './live-view.ts';
import type { ViewSessions } from './sessions.ts';

const SLICE_MS = 1_000;

/** The engine loses this much at the end of what it records, so the next slice begins before one is ended. */
const LOST_AT_END_MS = 80;

/** There is no sound alone; this is the least picture that goes with it. */
const LEAST_PICTURE = { maxWidth: 64, maxHeight: 64, frameRate: 1 };

const READ_BYTES = 1 << 24;

interface OpenSlice {
  readonly from: number;
  end(): Promise<SoundSlice>;
}

/**
 * The engine gives out what it is still recording only while the page paints. What it has ended recording it gives
 * whole, and one page can be recorded several times at once: so each slice is a recording of its own.
 */
export function createSound(live: LiveView, sessions: ViewSessions): ViewSound {
  async function recordSound({ sliceMs = SLICE_MS, slice }: SoundOptions): Promise<Outcome<SoundRecording>> {
    let open: OpenSlice | undefined;
    try {
      open = await openSlice();
    } catch (error) {
      if (!isUnknownCall(error)) throw error;
      return {
        ok: false,
        code: 'unsupported',
        message: 'This browser engine is too old to record the sound of a tab.',
      };
    }
    const stopped = new AbortController();
    const { signal } = stopped;
    const work = goOn();

    async function goOn(): Promise<void> {
      while (!signal.aborted && !live.state.current.closed) {
        await pause(sliceMs, signal);
        const next = signal.aborted ? undefined : await openSlice().catch(() => undefined);
        await pause(LOST_AT_END_MS);
        // A page that crashed or moved to another window takes its slice with it; the next one is of its new page.
        const done = await open?.end().catch(() => undefined);
        if (done) slice(done);
        open = next;
      }
      await open?.end().then(slice, () => {});
    }

    return {
      ok: true,
      value: Object.freeze({
        stop() {
          stopped.abort();
          return work;
        },
      }),
    };
  }

  async function openSlice(): Promise<OpenSlice> {
    if (live.state.current.closed) throw shellError('gone', 'The view is closed.');
    const session = await sessions.attach(live.targetId);
    try {
      await session.send('Page.startScreenRecording', { audio: true, ...LEAST_PICTURE });
    } catch (error) {
      await sessions.detach(session);
      throw error;
    }
    const from = Date.now();
    return {
      from,
      async end() {
        try {
          const { stream } = await session.send('Page.stopScreenRecording');
          return { from, bytes: await readStream(session, stream) };
        } finally {
          await sessions.detach(session);
        }
      },
    };
  }

  return { recordSound };
}

async function readStream(session: EngineSession, handle: string): Promise<Uint8Array> {
  const pieces: Buffer[] = [];
  for (let ended = false; !ended; ) {
    const { data, eof, base64Encoded } = await session.send('IO.read', { handle, size: READ_BYTES });
    pieces.push(Buffer.from(data, base64Encoded ? 'base64' : 'latin1'));
    ended = eof;
  }
  await session.send('IO.close', { handle }).catch(ignoreGone);
  return new Uint8Array(Buffer.concat(pieces));
}

function isUnknownCall(error: unknown): boolean {
  return hasCode(error, 'failed') && (error as Error).message.includes("wasn't found");
}

function pause(ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(done, ms);
    signal?.addEventListener('abort', done, { once: true });
    if (signal?.aborted) done();
    function done(): void {
      clearTimeout(timer);
      signal?.removeEventListener('abort', done);
      resolve();
    }
  });
}
