import { access, copyFile, mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';

import { errorCode } from '#shared/coded-error.ts';
import type { EngineConnection, Payload } from '../../engine/connection.ts';
import { createEmitter, type OwnedEmitter } from '../../engine/emitter.ts';
import { ignoreGone, shellError } from '../../engine/errors.ts';
import { createState } from '../../engine/state.ts';
import type { Internals } from '../../internals.ts';
import type {
  Dialogs,
  Download,
  DownloadState,
  Downloads,
  DownloadTarget,
  PageView,
} from '../../types/index.ts';
import { createPost, type Post } from '../../views/questions.ts';
import { type HeldAnswer, requestAsPage } from '../fetch.ts';
import { createDownloadHelper, type DownloadHelper, type SeenDownload } from './helper.ts';
import { interruption } from './interruptions.ts';
import { createTrails, type Trail, wholeName } from './trails.ts';
import { createUnseenWindow } from './unseen-window.ts';

export interface DownloadParts {
  readonly internals: Internals;
  readonly dialogs: Dialogs;
}

export interface DownloadDesk {
  of(partition: string): Downloads;
  readonly engineAsksToClose: boolean;
}

interface Desk {
  readonly events: OwnedEmitter<{ started: Download }>;
  readonly target: Post<Download, DownloadTarget | undefined>;
}

type BeginOptions = Parameters<Downloads['begin']>[1];
type Begin = Payload<'Browser.downloadWillBegin'>;
type Progress = Payload<'Browser.downloadProgress'>;

/**
 * How often a resumed download is asked how far it is. The engine tells nothing more of a download that was
 * interrupted and goes on.
 */
const LOOK_EVERY_MS = 250;

/** Downloads files. The engine writes each to a file of ours, which goes to its place when it is whole. */
export function createDownloadDesk({ internals, dialogs }: DownloadParts): DownloadDesk {
  const { engine, sessions, options } = internals;
  const unfinished = join(options.folder, 'unfinished-downloads');
  const helper = createDownloadHelper(engine, options.folder);
  const trails = createTrails();
  const unseenWindow = createUnseenWindow(engine, options.headless ?? false);
  const desks = new Map<string, Desk>();
  const running = new Map<string, OwnDownload>();
  /** Downloads that nobody's page began, by the hidden page that asks for them. */
  const asked = new Map<string, { partition: string; hasBegun: (own: OwnDownload) => void }>();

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
    const question = asked.get(begin.frameId);
    const view = question ? undefined : sessions.find(begin.frameId)?.view;
    const partition = question?.partition ?? view?.partition ?? '';
    const file = join(unfinished, begin.guid);
    const own = createDownload({
      connection,
      helper,
      begin,
      file,
      view,
      partition,
      trail: trails.of(begin.url),
    });
    const { download } = own;
    running.set(begin.guid, own);
    download.on('progress', watchBusy);
    download.on('done', () => {
      running.delete(begin.guid);
      watchBusy();
    });
    watchBusy();
    if (question) {
      question.hasBegun(own);
      return;
    }
    const desk = open(partition);
    desk.events.emit('started', download);
    const target = desk.target.filled ? desk.target.ask(download) : askPerson(download);
    void target.then(own.sendTo).catch(ignoreGone);
  }

  const isBusy = () => [...running.values()].some(({ download }) => download.state.phase === 'progressing');
  const watchBusy = () => unseenWindow.keep(isBusy());

  async function askPerson({ view, suggestedFilename }: Download): Promise<DownloadTarget | undefined> {
    const defaultPath = join(homedir(), 'Downloads', suggestedFilename);
    const path = await dialogs.saveFile({ window: view?.window, defaultPath });
    return path === undefined ? undefined : { path };
  }

  async function begin(
    partition: string,
    url: string,
    { target, ...options }: BeginOptions,
  ): Promise<Download> {
    const own = await requestAsPage(internals, { partition, url, ...options }, async (answer) => {
      if (!hasFile(answer)) throw shellError('failed', `The site did not send this file (${answer.status}).`);
      const begun = new Promise<OwnDownload>((hasBegun) =>
        asked.set(answer.targetId, { partition, hasBegun }),
      );
      try {
        await keepAsFile(answer);
        return await begun;
      } finally {
        asked.delete(answer.targetId);
      }
    });
    await own.sendTo(target);
    return own.download;
  }

  function open(partition: string): Desk {
    const desk = desks.get(partition) ?? {
      events: createEmitter<{ started: Download }>(),
      target: createPost<Download, DownloadTarget | undefined>(undefined),
    };
    desks.set(partition, desk);
    return desk;
  }

  return Object.freeze({
    get engineAsksToClose() {
      return isBusy() && !unseenWindow.isOpen;
    },
    of(partition: string): Downloads {
      const { events, target } = open(partition);
      return Object.freeze({
        on: events.on,
        answerTarget: target.fill,
        begin: (url: string, options: BeginOptions) => begin(partition, url, options),
      });
    },
  });
}

function hasFile({ status }: HeldAnswer): boolean {
  return status >= 200 && status < 300 && status !== 204 && status !== 205;
}

/** Has the engine keep the answer as a file, whatever the server sends. */
async function keepAsFile({ session, paused, status }: HeldAnswer): Promise<void> {
  const { requestId, responseHeaders = [], responseStatusText } = paused;
  const isDisposition = ({ name }: { name: string }) => name.toLowerCase() === 'content-disposition';
  await session.send('Fetch.continueResponse', {
    requestId,
    responseCode: status,
    responsePhrase: responseStatusText || 'OK',
    responseHeaders: [
      ...responseHeaders.filter((header) => !isDisposition(header)),
      { name: 'Content-Disposition', value: 'attachment' },
    ],
  });
}

interface DownloadStart {
  readonly connection: EngineConnection;
  readonly helper: DownloadHelper;
  readonly begin: Begin;
  readonly file: string;
  readonly view: PageView | undefined;
  readonly partition: string;
  readonly trail: Trail;
}

interface OwnDownload {
  readonly download: Download;
  hear(progress: Progress): void;
  /** To be called when the engine has ended, and what it had got with it. */
  lost(): void;
  sendTo(target: DownloadTarget | undefined): Promise<void>;
}

function createDownload(start: DownloadStart): OwnDownload {
  const { connection, helper, file, view, partition, trail } = start;
  const { guid, url } = start.begin;
  const suggestedFilename = wholeName(start.begin.suggestedFilename, trail.givenName);
  const events = createEmitter<{ progress: DownloadState; done: DownloadState }>();
  const state = createState<DownloadState>({
    phase: 'progressing',
    paused: false,
    canResume: false,
    receivedBytes: 0,
    totalBytes: 0,
    savePath: '',
    failure: undefined,
  });
  const chosen = Promise.withResolvers<DownloadTarget | undefined>();
  /** Whether the engine has got all of it. */
  let isWhole = false;
  let cancelled = false;
  let ended = false;

  function change(patch: Partial<DownloadState>): void {
    if (state.change(patch)) events.emit('progress', state.current);
  }

  function hear({ state: phase, receivedBytes, totalBytes }: Progress): void {
    change({ receivedBytes, totalBytes });
    if (phase === 'completed') void complete();
    if (phase === 'canceled') void stopped();
  }

  /**
   * Finds out why a download stopped, and tells it. The engine calls it the same whether somebody cancelled
   * or the connection broke.
   */
  async function stopped(): Promise<void> {
    if (cancelled) return end('cancelled');
    try {
      const seen = await helper.look(file);
      if (seen?.state === 'interrupted') interrupted(seen);
      else end('cancelled');
    } catch (error) {
      if (ended) return;
      // Nobody can ask on a full disk, which is then why it stopped, too.
      const isFull = errorCode(error) === 'ENOSPC';
      interrupted({ canResume: false, error: isFull ? 'FILE_NO_SPACE' : undefined });
    }
  }

  function interrupted({ canResume, error }: Pick<SeenDownload, 'canResume' | 'error'>): void {
    change({ phase: 'interrupted', canResume, failure: interruption(error) });
  }

  async function complete(): Promise<void> {
    if (isWhole) return;
    isWhole = true;
    await finish();
  }

  async function finish(): Promise<void> {
    const target = await chosen.promise;
    if (!target || ended) return;
    try {
      const savePath = await place(file, target);
      state.change({ savePath });
      end('completed');
    } catch (error) {
      console.error('[Orvanta] A download could not be put in its place:', error);
      // With what the disk said: its code and the path.
      const failure = Object.assign(new Error('The file could not be put into its folder.'), error);
      const isThere = await access(file).then(
        () => true,
        () => false,
      );
      change({ phase: 'interrupted', canResume: isThere, failure });
    }
  }

  function end(phase: 'completed' | 'cancelled'): void {
    if (ended) return;
    ended = true;
    state.change({ phase, paused: false, canResume: false, failure: undefined });
    events.emit('done', state.current);
    // The engine may still hold it; the next start clears the whole folder.
    if (phase === 'cancelled') rm(file, { force: true }).catch(() => {});
  }

  async function cancel(): Promise<void> {
    if (ended) return;
    cancelled = true;
    chosen.resolve(undefined);
    await connection.root.send('Browser.cancelDownload', { guid }).catch(ignoreGone);
    end('cancelled');
  }

  async function resume(): Promise<void> {
    const wasInterrupted = state.current.phase === 'interrupted';
    if (!isWhole) await helper.resume(file);
    change({ phase: 'progressing', paused: false, canResume: false, failure: undefined });
    // Only its place was missing.
    if (isWhole) return finish();
    if (wasInterrupted) void watch();
  }

  async function watch(): Promise<void> {
    while (!ended && state.current.phase === 'progressing') {
      const seen = await helper.look(file).catch(() => undefined);
      if (!seen) return end('cancelled');
      change({ receivedBytes: seen.bytesReceived, totalBytes: Math.max(seen.totalBytes, 0) });
      if (seen.state === 'complete') return complete();
      if (seen.state === 'interrupted') interrupted(seen);
      await new Promise((next) => setTimeout(next, LOOK_EVERY_MS).unref());
    }
  }

  const download: Download = Object.freeze({
    on: events.on,
    view,
    partition,
    url,
    urlChain: trail.urls,
    suggestedFilename,
    mimeType: trail.mimeType,
    repeatUrl: trail.repeatUrl,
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
    lost() {
      if (!isWhole)
        change({ phase: 'interrupted', paused: false, canResume: false, failure: interruption('CRASH') });
    },
    async sendTo(target) {
      if (!target) return cancel();
      change({ savePath: target.path });
      chosen.resolve(target);
    },
  };
}

async function emptyFolder(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder, { recursive: true });
}

/** Puts a whole file where it belongs, beside whatever has come there since that was chosen, and answers where. */
async function place(file: string, { path, otherwise }: DownloadTarget): Promise<string> {
  await mkdir(dirname(path), { recursive: true });
  if (!otherwise) {
    await move(file, path);
    return path;
  }
  if (!(await claim(path))) return place(file, { path: await otherwise(), otherwise });
  try {
    await move(file, path);
    return path;
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  }
}

/** Takes a free path with an empty file; false when there is one already. */
async function claim(path: string): Promise<boolean> {
  try {
    await writeFile(path, '', { flag: 'wx' });
    return true;
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return false;
    throw error;
  }
}

async function move(from: string, to: string): Promise<void> {
  try {
    await rename(from, to);
  } catch (error) {
    if (errorCode(error) !== 'EXDEV') throw error;
    // To another disk: half a file must not look like the whole one.
    const copy = join(dirname(to), `.${basename(from)}`);
    try {
      await copyFile(from, copy);
      await rename(copy, to);
    } finally {
      await rm(copy, { force: true });
    }
    await rm(from);
  }
}
