import { copyFile, mkdir, rename, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import type { EngineConnection, Payload } from '../../engine/connection.ts';
import { createEmitter, type OwnedEmitter } from '../../engine/emitter.ts';
import { ignoreGone } from '../../engine/errors.ts';
import { createState } from '../../engine/state.ts';
import type { Internals } from '../../internals.ts';
import type { Dialogs, Download, DownloadState, Downloads, PageView } from '../../types/index.ts';
import { createPost, type Post } from '../../views/questions.ts';
import { createDownloadHelper, type DownloadHelper } from './helper.ts';
import { createTrails, type Trail } from './trails.ts';

export interface DownloadParts {
  readonly internals: Internals;
  readonly dialogs: Dialogs;
}

export interface DownloadDesk {
  of(partition: string): Downloads;
}

interface Desk {
  readonly events: OwnedEmitter<{ started: Download }>;
  readonly target: Post<Download, string | undefined>;
}

type Begin = Payload<'Browser.downloadWillBegin'>;
type Progress = Payload<'Browser.downloadProgress'>;

/** The engine tells nothing more of a download that was interrupted and goes on. */
const LOOK_EVERY_MS = 250;

/** The engine writes each download to a file of ours, which goes to its place when it is whole. */
export function createDownloadDesk({ internals, dialogs }: DownloadParts): DownloadDesk {
  const { engine, sessions, options } = internals;
  const unfinished = join(options.folder, 'unfinished-downloads');
  const helper = createDownloadHelper(engine, options.folder);
  const trails = createTrails();
  const desks = new Map<string, Desk>();
  const running = new Map<string, OwnDownload>();

  sessions.prepare(trails.follow);
  engine.onStart(async (connection) => {
    connection.root.on('Browser.downloadWillBegin', (begin) => started(connection, begin));
    connection.root.on('Browser.downloadProgress', (progress) => running.get(progress.guid)?.hear(progress));
    await Promise.all([
      emptyFolder(unfinished),
      connection.root.send('Browser.setDownloadBehavior', {
        behavior: 'allowAndName',
        downloadPath: unfinished,
        eventsEnabled: true,
      }),
    ]);
  });
  engine.onEnd(() => {
    for (const { lost } of running.values()) lost();
    running.clear();
  });

  function started(connection: EngineConnection, begin: Begin): void {
    const view = sessions.find(begin.frameId)?.view;
    const desk = open(view?.partition ?? '');
    const file = join(unfinished, begin.guid);
    const own = createDownload({ connection, helper, begin, file, view, trail: trails.of(begin.url) });
    const { download } = own;
    running.set(begin.guid, own);
    download.on('done', () => running.delete(begin.guid));
    desk.events.emit('started', download);
    const target = desk.target.filled ? desk.target.ask(download) : askPerson(download);
    void target.then(own.sendTo).catch(ignoreGone);
  }

  function askPerson({ view, suggestedFilename }: Download): Promise<string | undefined> {
    const defaultPath = join(homedir(), 'Downloads', suggestedFilename);
    return dialogs.saveFile({ window: view?.window, defaultPath });
  }

  function open(partition: string): Desk {
    const desk = desks.get(partition) ?? {
      events: createEmitter<{ started: Download }>(),
      target: createPost<Download, string | undefined>(undefined),
    };
    desks.set(partition, desk);
    return desk;
  }

  return Object.freeze({
    of(partition: string): Downloads {
      const { events, target } = open(partition);
      return Object.freeze({ on: events.on, answerTarget: target.fill });
    },
  });
}

interface DownloadStart {
  readonly connection: EngineConnection;
  readonly helper: DownloadHelper;
  readonly begin: Begin;
  readonly file: string;
  readonly view: PageView | undefined;
  readonly trail: Trail;
}

interface OwnDownload {
  readonly download: Download;
  hear(progress: Progress): void;
  /** The engine has ended, and what it had got with it. */
  lost(): void;
  sendTo(path: string | undefined): Promise<void>;
}

function createDownload({ connection, helper, begin, file, view, trail }: DownloadStart): OwnDownload {
  const { guid, url, suggestedFilename } = begin;
  const events = createEmitter<{ progress: DownloadState; done: DownloadState }>();
  const state = createState<DownloadState>({
    phase: 'progressing',
    paused: false,
    canResume: false,
    receivedBytes: 0,
    totalBytes: 0,
    savePath: '',
  });
  const target = Promise.withResolvers<string | undefined>();
  let cancelled = false;
  let ended = false;

  function change(patch: Partial<DownloadState>): void {
    if (state.change(patch)) events.emit('progress', state.current);
  }

  function hear({ state: phase, receivedBytes, totalBytes }: Progress): void {
    change({ receivedBytes, totalBytes });
    if (phase === 'completed') void finish();
    if (phase === 'canceled') void stopped();
  }

  /** The engine calls it the same whether somebody cancelled or the connection broke. */
  async function stopped(): Promise<void> {
    const seen = cancelled ? undefined : await helper.look(file).catch(() => undefined);
    if (seen?.state === 'interrupted') change({ phase: 'interrupted', canResume: seen.canResume });
    else end('cancelled');
  }

  async function finish(): Promise<void> {
    const path = await target.promise;
    if (path === undefined || ended) return;
    try {
      await mkdir(dirname(path), { recursive: true });
      await move(file, path);
      end('completed');
    } catch (error) {
      console.error('[Orvanta] A download could not be put in its place:', error);
      change({ phase: 'interrupted', canResume: false });
    }
  }

  function end(phase: 'completed' | 'cancelled'): void {
    if (ended) return;
    ended = true;
    state.change({ phase, paused: false, canResume: false });
    events.emit('done', state.current);
    // The engine may still hold it; the next start clears the whole folder.
    if (phase === 'cancelled') rm(file, { force: true }).catch(() => {});
  }

  async function cancel(): Promise<void> {
    if (ended) return;
    cancelled = true;
    target.resolve(undefined);
    await connection.root.send('Browser.cancelDownload', { guid }).catch(ignoreGone);
    end('cancelled');
  }

  async function resume(): Promise<void> {
    const wasInterrupted = state.current.phase === 'interrupted';
    await helper.resume(file);
    change({ phase: 'progressing', paused: false, canResume: false });
    if (wasInterrupted) void watch();
  }

  async function watch(): Promise<void> {
    while (!ended && state.current.phase === 'progressing') {
      const seen = await helper.look(file).catch(() => undefined);
      if (!seen) return end('cancelled');
      change({ receivedBytes: seen.bytesReceived, totalBytes: Math.max(seen.totalBytes, 0) });
      if (seen.state === 'complete') return finish();
      if (seen.state === 'interrupted') change({ phase: 'interrupted', canResume: seen.canResume });
      await new Promise((next) => setTimeout(next, LOOK_EVERY_MS).unref());
    }
  }

  const download: Download = Object.freeze({
    on: events.on,
    view,
    partition: view?.partition ?? '',
    url,
    urlChain: trail.urls,
    suggestedFilename,
    mimeType: trail.mimeType,
    get state() {
      return state.current;
    },
    async pause() {
      await helper.pause(file);
      change({ paused: true, canResume: true });
    },
    resume,
    cancel,
  });

  return {
    download,
    hear,
    lost: () => change({ phase: 'interrupted', paused: false, canResume: false }),
    async sendTo(path) {
      if (path === undefined) return cancel();
      change({ savePath: path });
      target.resolve(path);
    },
  };
}

async function emptyFolder(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder, { recursive: true });
}

async function move(from: string, to: string): Promise<void> {
  try {
    await rename(from, to);
  } catch (error) {
    // To another disk.
    if (!(error instanceof Error && 'code' in error && error.code === 'EXDEV')) throw error;
    await copyFile(from, to);
    await rm(from);
  }
}
