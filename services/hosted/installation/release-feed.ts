import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';

import {
  isNewerVersion,
  type PublishedFile,
  type PublishedRelease,
  releaseFileName,
  signedReleaseText,
  UPDATE_CHANNELS,
  UPDATE_SYSTEMS,
  type UpdateChannel,
  type UpdateSystem,
} from '#shared/installation/update-feed.ts';
import type { Signer } from '../configuration/signing.ts';
import { refuse } from '../http/replies.ts';
import type { Reply, ServiceRequest } from '../http/route.ts';

/** How packages are named: with their version and the processor they are for. */
const PACKAGE_NAMES = Object.freeze({
  mac: /^Orvanta-(?<version>.+)-(?<arch>\w+)\.zip$/,
  windows: /^Orvanta-(?<version>.+)-(?<arch>\w+)\.exe$/,
  linux: /^orvanta-(?<version>.+)-linux-(?<arch>\w+)\.tar\.gz$/,
} satisfies Record<UpdateSystem, RegExp>);

interface Package {
  readonly name: string;
  readonly version: string;
  readonly arch: string;
}

/** Answers what updating applications ask, from a folder of packages. */
export function createReleaseFeed(signer: Signer) {
  let folder: string | undefined;

  async function answer({ path }: ServiceRequest): Promise<Reply> {
    const name = path.slice(path.lastIndexOf('/') + 1);
    const names = folder ? await readdir(folder) : [];
    if (folder && names.includes(name)) return { status: 200, stream: createReadStream(join(folder, name)) };
    const asked = RELEASE_FILES.find((file) => releaseFileName(file.channel, file.system) === name);
    const release = folder && asked && (await newestRelease(folder, names, asked));
    return release ? { status: 200, stream: signed(release) } : refuse(NO_DOWNLOAD);
  }

  async function* signed(release: PublishedRelease) {
    const { stringify } = await import('yaml');
    yield stringify({ ...release, signature: signer.signText(signedReleaseText(release)) });
  }

  return Object.freeze({
    answer,
    publishDownloads(downloads: string) {
      folder = downloads;
    },
  });
}

interface ReleaseFile {
  readonly channel: UpdateChannel;
  readonly system: UpdateSystem;
}

const RELEASE_FILES: readonly ReleaseFile[] = UPDATE_CHANNELS.flatMap((channel) =>
  Object.values(UPDATE_SYSTEMS).map((system) => ({ channel, system })),
);

const NO_DOWNLOAD = { status: 404, code: 'NOT_FOUND', message: 'There is no such download.' };

async function newestRelease(
  folder: string,
  names: readonly string[],
  { channel, system }: ReleaseFile,
): Promise<PublishedRelease | undefined> {
  const packages = names
    .map((name) => packageNamed(name, system))
    .filter((found) => found !== undefined)
    .filter(({ version }) => channel !== 'latest' || !version.includes('-'));
  const [first] = packages.toSorted((one, other) => (isNewerVersion(other.version, one.version) ? 1 : -1));
  if (!first) return undefined;
  const { version } = first;
  const files = packages.filter((found) => found.version === version).map((found) => describe(folder, found));
  return { channel, system, version, files: await Promise.all(files) };
}

function packageNamed(name: string, system: UpdateSystem): Package | undefined {
  const { version, arch } = PACKAGE_NAMES[system].exec(name)?.groups ?? {};
  return version && arch ? { name, version, arch } : undefined;
}

async function describe(folder: string, { name, arch }: Package): Promise<PublishedFile> {
  const path = join(folder, name);
  const hash = createHash('sha512');
  await pipeline(createReadStream(path), hash);
  return { name, arch, size: (await stat(path)).size, sha512: hash.digest('hex') };
}
