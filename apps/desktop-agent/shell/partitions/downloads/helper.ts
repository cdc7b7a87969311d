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
};

/**
 * How often a download is looked for. A download that has just begun is known to the engine before it can be
 * found by its file.
 */
const FIND_TRIES = 50;
const FIND_EVERY_MS = 100;

/**
 * How often the helper is asked whether it is there. The engine takes its time to start extensions while it
 * starts itself.
 */
const LOAD_TRIES = 600;
const LOAD_EVERY_MS = 50;

export function createDownloadHelper(engine: EngineAccess, folder: string): DownloadHelper {
  /** The helper's page. It has a process of its own, so it only comes when somebody needs it. */
  let page: Promise<EngineSession> | undefined;

  engine.onEnd(() => {
    page = undefined;
  });

  async function call<Result>(file: string, work: string): Promise<Result> {
    page ??= load(engine.connection, join(folder, 'download-helper')).catch((error) => {
      page = undefined;
      throw error;
    });
    const session = await page;
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression: `(async () => {
        const find = () => chrome.downloads.search({ filename: ${JSON.stringify(file)} });
        let [download] = await find();
        ${work}
      })()`,
      awaitPromise: true,
      returnByValue: true,
      // After a few tries of its own the engine goes on with a download only when the person wants it.
      userGesture: true,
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
    writeFile(join(path, 'page.html'), ''),
  ]);
  const { id } = await root.send('Extensions.loadUnpacked', { path });
  const url = `chrome-extension://${id}/page.html`;
  const { targetId } = await root.send('Target.createTarget', { url, hidden: true, background: true });
  const { sessionId } = await root.send('Target.attachToTarget', { targetId, flatten: true });
  const page = session(sessionId);
  await untilLoaded(page);
  return page;
}

/**
 * Waits until the helper's page can speak of downloads. It begins with an empty document, which may do
 * nothing.
 */
async function untilLoaded(page: EngineSession): Promise<void> {
  for (let tries = 0; tries < LOAD_TRIES; tries++) {
    const isReady = await page
      .send('Runtime.evaluate', { expression: 'typeof chrome?.downloads === "object"' })
      .then(
        ({ result }) => result.value === true,
        () => false,
      );
    if (isReady) return;
    await new Promise((next) => setTimeout(next, LOAD_EVERY_MS));
  }
  throw shellError('unsupported', 'This browser does not let downloads be paused.');
}
