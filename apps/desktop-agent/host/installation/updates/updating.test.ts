// The updater against a real feed, with everything that belongs to it but the application's own end.
import { chmod, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';

import { runProgram } from '#shell/system/run-program.ts';
import type { Reply } from '../../../../../services/hosted/http/route.ts';
import {
  type HostedService,
  startHostedService,
} from '../../../../../services/hosted/start-hosted-service.ts';
import type { Program } from '../../app/restart.ts';
import { createAppUpdaterController } from './app-updater.ts';
import { createUpdateClient } from './update-client.ts';
import { createUpdateInstaller } from './update-installer.ts';

const PACKAGE = 'orvanta-2.0.0-linux-x64.tar.gz';

let service: HostedService;
let folder: string;
/** What starts the new version, once there is one. */
let started: Program | undefined;

beforeAll(async () => {
  service = await startHostedService();
});
afterAll(() => service.close());

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvan-update-'));
  started = undefined;
  await writeVersion(join(folder, 'installed/orvanta'), 'old');
  await writeVersion(join(folder, 'build/orvanta'), 'new');
  await mkdir(join(folder, 'published'));
  await runProgram('tar', [
    '-czf',
    join(folder, 'published', PACKAGE),
    '-C',
    join(folder, 'build'),
    'orvanta',
  ]);
  service.areas.installation.publishDownloads(join(folder, 'published'));
});
afterEach(() => rm(folder, { recursive: true }));

async function writeVersion(path: string, name: string): Promise<void> {
  await mkdir(path, { recursive: true });
  await writeFile(join(path, 'orvanta'), name);
  await chmod(join(path, 'orvanta'), 0o755);
  await writeFile(join(path, `only-${name}`), '');
}

function openUpdater({ version = '1.0.0', publicKey = service.signingPublicKey } = {}) {
  const settled = Promise.withResolvers<void>();
  const updater = createAppUpdaterController({
    name: 'Orvanta',
    configuration: { url: `${service.url}/updates`, channel: 'latest', publicKey },
    manager: null,
    createUpdater: (configuration) =>
      createUpdateClient({
        configuration,
        system: 'linux',
        arch: 'x64',
        version,
        folder: join(folder, 'downloads'),
        installer: createUpdateInstaller('linux', join(folder, 'installed/orvanta')),
        restart: async (replace) => {
          started = replace();
          return true;
        },
      }),
    onStatus: ({ status }) => {
      if (status === 'ready' || status === 'error') settled.resolve();
    },
    logger: { warn: () => {}, error: () => {} },
  });
  return { updater, settled: settled.promise };
}

const installedFiles = () => readdir(join(folder, 'installed/orvanta'));

test('a new version is downloaded, takes the place of the old one, and is started', async () => {
  const { updater, settled } = openUpdater();
  expect(await updater.check()).toMatchObject({ ok: true });
  await settled;
  expect(updater.getState()).toMatchObject({ status: 'ready', availableVersion: '2.0.0' });
  expect(await installedFiles()).toContain('only-old');

  expect(await updater.install()).toMatchObject({ ok: true });
  expect(await installedFiles()).toEqual(['only-new', 'orvanta']);
  expect(await readFile(started?.command ?? '', 'utf8')).toBe('new');

  // The new version clears up after the old one.
  expect(await openUpdater({ version: '2.0.0' }).updater.check()).toMatchObject({
    state: { status: 'current' },
  });
  expect(await readdir(join(folder, 'installed'))).toEqual(['orvanta']);
  expect(await readdir(folder)).not.toContain('downloads');
});

test.each<[string, (bytes: Buffer) => Buffer]>([
  ['cut', (bytes) => bytes.subarray(0, bytes.length - 20)],
  ['tampered', (bytes) => bytes.fill(0, 30, 31)],
  ['longer', (bytes) => Buffer.concat([bytes, Buffer.from('more')])],
])('a %s download is not installed, and the next check fetches it again', async (_what, spoil) => {
  const bytes = await readFile(join(folder, 'published', PACKAGE));
  const spoilt = (answered: Reply): Reply => ({ ...answered, stream: piece(spoil(Buffer.from(bytes))) });
  service.interfere(`/updates/${PACKAGE}`, { reply: spoilt });
  const first = openUpdater();
  await first.updater.check();
  await first.settled;
  expect(first.updater.getState()).toMatchObject({ status: 'error' });
  expect(await first.updater.install()).toMatchObject({ ok: false });
  expect(await installedFiles()).toContain('only-old');

  const second = openUpdater();
  await second.updater.check();
  await second.settled;
  expect(second.updater.getState()).toMatchObject({ status: 'ready' });
});

async function* piece(bytes: Buffer) {
  yield bytes;
}

test('a download that is changed while it waits is not installed', async () => {
  const { updater, settled } = openUpdater();
  await updater.check();
  await settled;
  await writeFile(join(folder, 'downloads', PACKAGE), 'something else');
  expect(await updater.install()).toMatchObject({ ok: false, state: { status: 'ready' } });
  expect(await installedFiles()).toContain('only-old');
});

test('a feed that the publisher did not sign is refused', async () => {
  const stranger = await startHostedService();
  const { updater } = openUpdater({ publicKey: stranger.signingPublicKey });
  await stranger.close();
  expect(await updater.check()).toMatchObject({ ok: false, state: { status: 'error' } });
});

test('an older release and one that is not for everybody are no update', async () => {
  expect(await openUpdater({ version: '2.0.1' }).updater.check()).toMatchObject({
    state: { status: 'current' },
  });
  await writeFile(join(folder, 'published/orvanta-3.0.0-beta.1-linux-x64.tar.gz'), 'beta');
  expect(await openUpdater({ version: '2.0.0' }).updater.check()).toMatchObject({
    state: { status: 'current' },
  });
});
