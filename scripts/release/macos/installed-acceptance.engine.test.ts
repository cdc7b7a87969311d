// The whole sequence, with the package for Linux in place of disk images. The packaged builds bring their own hosted
// service.
import { execFile } from 'node:child_process';
import { link, mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { afterEach, beforeEach, expect, test } from 'vitest';

import { copyPreparedProfile } from '#shell/testing/test-shell.ts';
import project from '../../../package.json' with { type: 'json' };
import { startHostedService } from '../../../services/hosted/start-hosted-service.ts';
import { sharedPackage } from '../../package/testing/shared-package.ts';
import { hashFile } from '../harness/digests.ts';
import { linuxSystem } from '../linux/system.ts';
import { makeBuild } from '../testing/release-build.ts';
import { startFixtureServer } from './fixture-server.ts';
import { type AcceptedRelease, type EvidenceReport, installedAcceptance } from './installed-acceptance.ts';
import { createLaunches, type Limits, type RunOptions } from './launches.ts';

/**
 * Gives a promise that rejects when the command ends with an error, so a failed `tar` or `cp`
 * stops the test at that step.
 */
const execute = promisify(execFile);
/**
 * Must stay below the version in `package.json`, or the candidate would not be an update for it.
 */
const OLDER = '0.0.1';
/**
 * Has no slash at its end; `readReleasedFeed` adds one. Names under `.test` are reserved and lead
 * to no real server.
 */
const UPDATE_URL = 'https://updates.orvanta.test/releases';
/** The machine may be busy. */
const SOUND: Limits = {
  pause: 150_000,
  command: 100_000,
  patience: 300_000,
  retained: 300_000,
  calm: 1_000,
  update: 300_000,
  quit: 150_000,
};
/** What a build has lost doesn't come back, and what it does too much may take its time. */
const BROKEN: Limits = { ...SOUND, retained: 5_000, calm: 150_000 };
/**
 * Longer than any single limit above, so that a step that runs out of time can report its own
 * message before the test is cut off.
 */
const SLOW = { timeout: 600_000 };

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvan-acceptance-'));
});
// Removal is tried again when the folder is busy or something has just been written into it.
afterEach(() => rm(folder, { recursive: true, force: true, maxRetries: 10 }));

async function openRelease(): Promise<AcceptedRelease> {
  const { tree, tarball } = await sharedPackage();
  const evidenceFolder = join(folder, 'evidence');
  const outputFolder = join(folder, 'release');
  // What the package holds: the folder it was made from has the tests' own entry, too.
  const canonicalFolder = join(folder, 'canonical');
  // The link and the unpacking below need their folders to exist.
  await Promise.all([evidenceFolder, outputFolder, canonicalFolder].map((path) => mkdir(path)));
  await execute('tar', ['-xf', tarball, '-C', canonicalFolder]);
  // A second name for the shared package instead of a copy. It needs both places on one file
  // system, and nothing may write through it, as the content is the same. The base name is kept
  // because `feedNames` goes by it.
  await link(tarball, join(outputFolder, basename(tarball)));
  // `feedNames` lets `latest-linux.yml` through, but not `previous.tar`. The first test puts a
  // published release in place of `previous`.
  return {
    version: project.version,
    source: 'the commit',
    buildFolder: folder,
    outputFolder,
    feedNames: /^(?:latest-linux\.yml|orvanta-.*\.tar\.gz)$/,
    packages: [{ arch: process.arch, package: tarball, canonicalFolder }],
    previous: { version: OLDER, package: '', checksumsUrl: '', publishedName: 'previous.tar' },
    protectedFolder: dirname(tree),
    savedAppUrl: 'https://app.orvanta.test/',
    evidenceFolder,
  };
}

/** An older release that looks for updates, packed and published. */
async function publishPrevious({ outputFolder }: AcceptedRelease): Promise<AcceptedRelease['previous']> {
  // The service runs until this function is left, also by an error. By then its key is in the
  // older build, and the feed lies in the output folder.
  await using publisher = await publish(outputFolder);
  const { tree } = await sharedPackage();
  const releaseConfig = {
    updateUrl: UPDATE_URL,
    updateChannel: 'latest',
    configSigningPublicKey: publisher.signingPublicKey,
  };
  await makeBuild(tree, join(folder, 'previous'), { version: OLDER, releaseConfig });
  const publishedName = 'previous.tar';
  const packageFile = join(folder, publishedName);
  // The archive begins with `orvanta`, the folder in which `linuxSystem` expects a build after
  // unpacking.
  await execute('tar', ['-cf', packageFile, '-C', join(folder, 'previous'), 'orvanta']);
  // The other file comes first, so whoever takes the first line instead of the one with the right
  // name gets a wrong digest.
  const checksums = `0000  other.tar\n${await hashFile(packageFile)}  ${publishedName}\n`;
  // The list is inside the address itself, so no server is needed. The encoding keeps its spaces
  // and line ends.
  const checksumsUrl = `data:text/plain,${encodeURIComponent(checksums)}`;
  return { version: OLDER, package: packageFile, checksumsUrl, publishedName };
}

/** Signs the folder's packages as a release feed. */
async function publish(outputFolder: string) {
  const service = await startHostedService();
  // Has to come before the request below, which reads the feed that the service makes of this
  // folder.
  service.areas.installation.publishDownloads(outputFolder);
  const feed = await fetch(`${service.url}/updates/latest-linux.yml`);
  // Kept next to the packages, under a name that `feedNames` lets through.
  await writeFile(join(outputFolder, 'latest-linux.yml'), await feed.text());
  return { signingPublicKey: service.signingPublicKey, [Symbol.asyncDispose]: service.close };
}

const readReport = async ({ evidenceFolder }: AcceptedRelease): Promise<EvidenceReport> =>
  JSON.parse(await readFile(join(evidenceFolder, 'installed-runtime.json'), 'utf8'));

test('an older release updates itself to this one, and keeps what was in it', SLOW, async () => {
  const opened = await openRelease();
  // Both objects share their folders, so the feed that `publishPrevious` has written belongs to
  // this release as well.
  const release = { ...opened, previous: await publishPrevious(opened) };
  await installedAcceptance(release, linuxSystem, { say: () => {}, limits: SOUND });

  const report = await readReport(release);
  expect(report).toMatchObject({
    version: project.version,
    previousPublicArtifactVerified: true,
    syntheticAccountDeleted: true,
    protectedInstalledAppUnchanged: true,
    passed: true,
  });
  const kept = { normalQuit: true, nativeTabRetained: true, browserCookieRetained: true };
  // The list must have exactly these three runs, in this order: the older release that updates
  // itself, the updated build opened by a link, and one installed from the package. Only the older
  // one differs from the canonical files.
  expect(report.runs).toMatchObject([
    { ...kept, version: OLDER, sourceFilesMatch: false, candidateFeedUpgradeInstalled: true },
    { ...kept, version: project.version, sourceFilesMatch: true, coldLinkOpenedOnce: true },
    { ...kept, version: project.version, sourceFilesMatch: true, installedFromFinalDmg: true },
  ]);
  // Each run leaves a picture under its label. Other files may lie there, too.
  const pictures = report.runs.map(({ label }) => `${label}-home.png`);
  expect(await readdir(release.evidenceFolder)).toEqual(expect.arrayContaining(pictures));
  // The home of the launches must be gone after a success.
  await expect(readdir(report.isolatedHome)).rejects.toThrow('ENOENT');
});

test('a build that quits with an error, loses its tab or opens a link twice fails', SLOW, async () => {
  const release = await openRelease();
  const { tree } = await sharedPackage();
  const fixtures = await startFixtureServer({ folder: release.outputFolder, names: release.feedNames });
  // Stays in memory, as `writeReport` does nothing below. `run` adds its launches to it, which is
  // how the test sees them.
  const report = { runs: [] } as unknown as EvidenceReport;
  const [home, kept] = [join(folder, 'home'), join(folder, 'kept')];
  // `linuxSystem` points `XDG_CONFIG_HOME` at `.config` in the home, so this is where the builds
  // find the profile.
  await copyPreparedProfile(join(home, '.config/Orvan'));
  const parts = { release, system: linuxSystem, home, fixtures, report, limits: BROKEN };
  const { run } = createLaunches({ ...parts, writeReport: async () => {}, say: () => {} });

  async function launch(fault: string, options?: RunOptions): Promise<void> {
    // Each launch gets a fresh build in the same folder, which is removed whether the launch fails
    // or not. The home stays and carries the profile on to the next one.
    const build = await makeBuild(tree, join(folder, 'broken'), { version: OLDER, fault });
    await run(build, 'broken', OLDER, options).finally(() => rm(build.folder, { recursive: true }));
  }

  try {
    // `quitNormally` accepts status 0 alone. There was no signal, so its message says `status 3`.
    const quitsWithError = `process.on('exit', () => { process.exitCode = 3; });`;
    await expect(launch(quitsWithError)).rejects.toThrow('quit with status 3');
    // The failed launch has an entry, but its flag was never set: undefined, not false.
    expect(report.runs.map(({ normalQuit }) => normalQuit)).toEqual([undefined]);

    // A launch that fails takes the hosted account along, which the next one would miss first.
    await execute('cp', ['--archive', home, kept]);
    // Removes the saved session below the config folder, so the tab of the launch before can't
    // come back.
    const losesTabs = `import { globSync, rmSync } from 'node:fs';
      const { XDG_CONFIG_HOME: cwd } = process.env;
      for (const file of globSync('**/browser-session.json', { cwd })) rmSync(cwd + '/' + file);`;
    await expect(launch(losesTabs)).rejects.toThrow('Seeded local stores retained: nativeTabRetained');

    // The folder must go first, since a rename doesn't replace one that has files in it. The copy
    // brings back the state from before the launch that lost its tab.
    await rm(home, { recursive: true, maxRetries: 10 });
    await rename(kept, home);
    // `launchBuild` puts an address last, so doubling the last argument hands the build the same
    // link twice.
    const opensTwice = 'process.argv.push(process.argv.at(-1));';
    await expect(launch(opensTwice, { cold: true })).rejects.toThrow('opened 2 times');
  } finally {
    // Also after a failed expectation; otherwise the server would go on listening.
    await fixtures.close();
  }
});
