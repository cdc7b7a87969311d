import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { mkdir, readdir, rename, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';

import { isSignedText, serviceKey } from '#common/service-signature.ts';
import { membersOf, textOf } from '#shared/checks.ts';
import {
  isNewerVersion,
  type PublishedFile,
  type PublishedRelease,
  readPublishedRelease,
  releaseFileName,
  signedReleaseText,
  type UpdateSystem,
} from '#shared/installation/update-feed.ts';
import type { Program } from '../../app/restart.ts';
import type { UpdateClient, UpdateNotice } from './app-updater.ts';
import type { UpdateConfiguration } from './update-configuration.ts';
import type { UpdateInstaller } from './update-installer.ts';

const FEED_LIMIT_MS = 30_000;

interface PreparedUpdate {
  readonly file: PublishedFile;
  readonly path: string;
  readonly replace: () => Program;
}

/** Keeps to a release feed. Nothing reaches the installer but the files that the feed's signature vouches for. */
export function createUpdateClient(options: {
  readonly configuration: UpdateConfiguration;
  readonly system: UpdateSystem;
  readonly arch: string;
  /** The version that runs. */
  readonly version: string;
  /** For the download; nothing else lies in it. */
  readonly folder: string;
  readonly installer: UpdateInstaller;
  /** Quits and starts what `replace` says. False when the quit was held back. */
  readonly restart: (replace: () => Program) => Promise<boolean>;
}): UpdateClient {
  const { configuration, system, arch, version, folder, installer, restart } = options;
  const { url, channel, publicKey } = configuration;

  let notify: (notice: UpdateNotice) => void = () => {};
  /** The version on its way. A newer one waits for the next check. */
  let downloading: string | undefined;
  let prepared: PreparedUpdate | undefined;

  async function checkForUpdates(): Promise<void> {
    const release = await readFeed();
    const file = release.files.find((candidate) => candidate.arch === arch);
    const isWanted =
      isNewerVersion(release.version, version) && (channel !== 'latest' || !release.version.includes('-'));
    if (!downloading && !(file && isWanted)) {
      prepared = undefined;
      notify({ type: 'current' });
      await Promise.allSettled([rm(folder, { recursive: true, force: true }), installer.clean()]);
      return;
    }
    notify({ type: 'available', version: downloading ?? release.version });
    if (downloading || !file) return;
    if (prepared?.file.sha512 === file.sha512) notify({ type: 'downloaded', version: release.version });
    else void download(release.version, file);
  }

  async function readFeed(): Promise<PublishedRelease> {
    const response = await fetch(`${url}/${releaseFileName(channel, system)}`, {
      cache: 'no-store',
      signal: AbortSignal.timeout(FEED_LIMIT_MS),
    });
    if (!response.ok) throw new Error(`The release feed answered with status ${response.status}.`);
    const { parse } = await import('yaml');
    const answer: unknown = parse(await response.text());
    const release = readPublishedRelease(answer);
    const signature = textOf(membersOf(answer).signature);
    if (!release || !isSignedText(signedReleaseText(release), signature, serviceKey(publicKey)))
      throw new Error('The release feed is not signed by the publisher.');
    // A signed file may have been put in another's place.
    if (release.channel !== channel || release.system !== system)
      throw new Error('The release feed is for another channel or system.');
    return release;
  }

  async function download(newVersion: string, file: PublishedFile): Promise<void> {
    downloading = newVersion;
    try {
      const path = await fetchFile(file);
      prepared = { file, path, replace: await installer.prepare(path) };
      notify({ type: 'downloaded', version: newVersion });
    } catch (error) {
      notify({ type: 'error', error });
    } finally {
      downloading = undefined;
    }
  }

  /** The verified file, which an earlier run may have fetched already. */
  async function fetchFile(file: PublishedFile): Promise<string> {
    const path = join(folder, file.name);
    if (await isReleased(path, file)) return path;
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const response = await fetch(`${url}/${file.name}`);
    if (!response.ok || !response.body)
      throw new Error(`The download answered with status ${response.status}.`);
    const partial = `${path}.part`;
    try {
      await pipeline(response.body, measure(file.size), createWriteStream(partial));
      if (!(await isReleased(partial, file)))
        throw new Error('The download is not the file that was released.');
      await rename(partial, path);
    } finally {
      await rm(partial, { force: true });
    }
    for (const other of await readdir(folder))
      if (other !== file.name) await rm(join(folder, other), { force: true });
    return path;
  }

  /** Tells each new percentage, and ends a download that grows beyond its size. */
  function measure(size: number) {
    return async function* (chunks: AsyncIterable<Uint8Array>) {
      let received = 0;
      let told = 0;
      for await (const chunk of chunks) {
        received += chunk.length;
        if (received > size) throw new Error('The download is larger than the file that was released.');
        const percent = Math.floor((100 * received) / size);
        if (percent > told) notify({ type: 'progress', percent });
        told = percent;
        yield chunk;
      }
    };
  }

  async function quitAndInstall(): Promise<void> {
    // It may have been ready for days.
    if (!prepared || !(await isReleased(prepared.path, prepared.file)))
      throw new Error('The update is no longer there.');
    if (!(await restart(prepared.replace))) throw new Error('The application did not quit.');
  }

  return Object.freeze({
    listen: (listener) => {
      notify = listener;
    },
    checkForUpdates,
    quitAndInstall,
  } satisfies UpdateClient);
}

async function isReleased(path: string, { size, sha512 }: PublishedFile): Promise<boolean> {
  const found = await stat(path).catch(() => undefined);
  if (found?.size !== size) return false;
  const hash = createHash('sha512');
  await pipeline(createReadStream(path), hash);
  return hash.digest('hex') === sha512;
}
