// Records a tab, a window or a screen as one WebM stream, in a page that nobody sees.
import { setTimeout as sleep } from 'node:timers/promises';

import type { DesktopSource, DisplayCapture, Off, PageView, ShellWindow, Views } from '#shell/types/index.ts';
import type { AuthorizedIpcRegistrar } from '../bridge/authorized-ipc.ts';
import { createSurfaceIpc } from '../bridge/surface-ipc.ts';
import { TOOL_PAGE, writeToolPage } from '../page-tools/contract.ts';
import { RECORDER_CHANNELS, recordCast } from './recorder.in-page.ts';

const CAST_PARTITION = 'orvanta-cast';
const MIB = 1024 * 1024;
const MAX_CHUNK_BYTES = 8 * MIB;
const MAX_EARLY_CHUNK_BYTES = 16 * MIB;
const FRAME_MS = 1_000 / 30;

const BROKEN = 'The recording was interrupted, so the cast has ended. Try casting again.';

export interface CastRecording {
  readonly isClosed: boolean;
  /** Gives every slice from the very first one. */
  onChunk(listener: (chunk: Uint8Array) => void): Off;
  /** With words for the person when it could not go on; without any when what is recorded has gone. */
  onClosed(listener: (problem: string | undefined) => void): void;
  close(): void;
}

export type OpenRecording = (source: PageView | DesktopSource, window: ShellWindow) => Promise<CastRecording>;

interface Recording extends CastRecording {
  nextPicture(): Promise<Uint8Array | null | undefined>;
  take(chunk: unknown): void;
  end(problem?: string): void;
}

export function createCastRecorder(parts: {
  readonly views: Pick<Views, 'create'>;
  readonly displayCapture: Pick<DisplayCapture, 'watch'>;
  readonly ipc: AuthorizedIpcRegistrar;
}): OpenRecording {
  const recordings = new Map<PageView, Recording>();
  const ipc = createSurfaceIpc(parts.ipc, ({ view }) => recordings.has(view));
  const validate = () => true;
  ipc.handle(RECORDER_CHANNELS.picture, ({ view }) => recordings.get(view)?.nextPicture());
  ipc.handle(RECORDER_CHANNELS.chunk, ({ view }, chunk) => recordings.get(view)?.take(chunk), { validate });
  ipc.on(RECORDER_CHANNELS.failed, ({ view }) => recordings.get(view)?.end(BROKEN));

  return async (source, window) => {
    const feed = await parts.displayCapture.watch(source);
    try {
      const view = await parts.views.create({ ...TOOL_PAGE, partition: CAST_PARTITION, window });
      const recording = createRecording(feed, () => {
        recordings.delete(view);
        view.close().catch(() => {});
      });
      recordings.set(view, recording);
      view.on('closed', () => recording.end());
      view.on('crashed', () => recording.end(BROKEN));
      await writeToolPage(view, {
        title: 'Cast',
        style: '',
        body: '',
        script: recordCast,
        data: RECORDER_CHANNELS,
      });
      return recording;
    } catch (error) {
      feed.end();
      throw error;
    }
  };
}

function createRecording(feed: Awaited<ReturnType<DisplayCapture['watch']>>, release: () => void): Recording {
  const chunkListeners = new Set<(chunk: Uint8Array) => void>();
  const closedListeners = new Set<(problem: string | undefined) => void>();
  /** Slices of the recording that came before anybody listened; the first one holds the stream's header. */
  let early: Uint8Array[] = [];
  let earlyBytes = 0;
  let newest: Uint8Array | null = null;
  let nextFrameAt = performance.now();
  let isClosed = false;

  async function follow(): Promise<void> {
    for (let picture = await feed.next(); picture; picture = await feed.next()) newest = picture;
    end();
  }
  follow().catch(() => end());

  function end(problem?: string): void {
    if (isClosed) return;
    isClosed = true;
    early = [];
    feed.end();
    release();
    for (const listener of closedListeners) listener(problem);
  }

  return {
    get isClosed() {
      return isClosed;
    },
    async nextPicture() {
      nextFrameAt = Math.max(nextFrameAt + FRAME_MS, performance.now());
      await sleep(Math.max(0, nextFrameAt - performance.now()));
      const picture = newest;
      newest = null;
      return isClosed ? undefined : picture;
    },
    take(chunk) {
      if (isClosed) return;
      const isWhole = chunk instanceof Uint8Array && chunk.length <= MAX_CHUNK_BYTES;
      if (!isWhole) return end(BROKEN);
      if (chunkListeners.size > 0) {
        for (const listener of chunkListeners) listener(chunk);
        return;
      }
      earlyBytes += chunk.length;
      // One slice less and the television could play none of the rest.
      if (earlyBytes > MAX_EARLY_CHUNK_BYTES) end(BROKEN);
      else early.push(chunk);
    },
    onChunk(listener) {
      for (const chunk of early) listener(chunk);
      early = [];
      chunkListeners.add(listener);
      return () => void chunkListeners.delete(listener);
    },
    onClosed: (listener) => void closedListeners.add(listener),
    close: () => end(),
    end,
  };
}
