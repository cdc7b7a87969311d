import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { EngineConnection, EngineSession } from '../../engine/connection.ts';
import { shellError } from '../../engine/errors.ts';
import type { EngineAccess } from '../../internals.ts';

/** What the engine lets only its extensions do with a download. Each is named by the file that it is written to. */
export interface DownloadHelper {
  pause(file: string): Promise<void>;
  resume(file: string): Promise<void>;
  look(file: string): Promise<SeenDownload | undefined>;
}

export interface SeenDownload {
  readonly state: 'in_progress' | 'interrupted' | 'complete';
  readonly paused: boolean;
  readonly canResume: boolean;
  /** Why it is interrupted, in the engine's own words. */
  readonly error?: string;
  readonly bytesReceived: number;
  readonly totalBytes: number;
  readonly mime: string;
}

const MANIFEST = {
  manifest_version: 3,
  name: 'Downloads',
  version: '1',
  permissions: ['downloads'],
  background: { service_worker: 'worker.js' },
};

/** The engine takes its time to start extensions while it starts itself. */
const WORKER_LIMIT_MS = 30_000;

/** A download that has just begun is known to the engine before it can be found by its file. */
const FIND_TRIES = 50;
const FIND_EVERY_MS = 100;

export function createDownloadHelper(engine: EngineAccess, folder: string): DownloadHelper {
  /** A process of its own, so it only comes when somebody needs it. */
  let worker: Promise<EngineSession> | undefined;

  engine.onEnd(() => {
    worker = undefined;
  });

  async function call<Result>(file: string, work: string): Promise<Result> {
    worker ??= load(engine.connection, join(folder, 'download-helper')).catch((error) => {
      worker = undefined;
      throw error;
    });
    const session = await worker;
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression: `(async () => {
        const find = () => chrome.downloads.search({ filename: ${JSON.stringify(file)} });
        let [download] = await find();
        ${work}
      })()`,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails)
      throw shellError('failed', exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value as Result;
  }

  return Object.freeze({
    pause: (file: string) =>
      call<void>(
        file,
        `for (let tries = 0; !download && tries < ${FIND_TRIES}; tries++) {
          await new Promise((next) => setTimeout(next, ${FIND_EVERY_MS}));
          [download] = await find();
        }
        return chrome.downloads.pause(download.id);`,
      ),
    resume: (file: string) => call<void>(file, 'return chrome.downloads.resume(download.id);'),
    look: (file: string) => call<SeenDownload | undefined>(file, 'return download;'),
  });
}

async function load({ root, session }: EngineConnection, path: string): Promise<EngineSession> {
  await mkdir(path, { recursive: true });
  await Promise.all([
    writeFile(join(path, 'manifest.json'), JSON.stringify(MANIFEST)),
    writeFile(join(path, 'worker.js'), ''),
  ]);
  const started = new Promise<string>((resolve, reject) => {
    const late = setTimeout(() => {
      reject(shellError('unsupported', 'This browser does not let downloads be paused.'));
    }, WORKER_LIMIT_MS).unref();
    const off = root.on('Target.targetCreated', ({ targetInfo: { type, url, targetId } }) => {
      if (type !== 'service_worker' || !/^chrome-extension:.*\/worker\.js$/.test(url)) return;
      off();
      clearTimeout(late);
      resolve(targetId);
    });
  });
  started.catch(() => {});
  await root.send('Extensions.loadUnpacked', { path });
  const { sessionId } = await root.send('Target.attachToTarget', { targetId: await started, flatten: true });
  return session(sessionId);
}
