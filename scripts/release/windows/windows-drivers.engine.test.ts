// The whole sequences, with the package for Linux in place of Windows builds.
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';

import { copyPreparedProfile } from '#shell/testing/test-shell.ts';
import { sharedPackage } from '../../package/testing/shared-package.ts';
import { drive } from './driver.ts';
import { inspectVisually } from './inspect-visually.ts';
import { runBaseline, runCandidate } from './launches.ts';
import { openTestRelease } from './testing/open-test-release.ts';
import { verifyInstalledRuntime } from './verify-installed-runtime.ts';

/** On a machine with much else to do each of the launches may take minutes. */
const SLOW = { timeout: 1_200_000 };

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvan-windows-'));
});
// Node tries again on errors such as EBUSY or ENOTEMPTY, which can come up while a process that
// has just quit lets go of its files.
afterEach(() => rm(folder, { recursive: true, force: true, maxRetries: 10 }));

test('a candidate takes over all that a person had in the last release, and looks right', SLOW, async () => {
  // Disposed of when the test function ends, and so before the folder under it is removed.
  await using release = await openTestRelease(folder, await sharedPackage());
  await verifyInstalledRuntime(release);

  const evidence = await release.readEvidence('packaged-runtime');
  expect(evidence).toMatchObject({
    freshProfile: true,
    installedArchiveMatchedCanonical: true,
    sourceFilesMatch: true,
    warmSecondInstanceOpenedOnce: true,
    lastWindowCloseQuitNormally: true,
    reopenedAfterLastWindow: true,
    syntheticAccountDeleted: true,
    productionOriginsVerified: true,
  });
  // The list must have just these three launches in this order; a further one would fail the test.
  expect(evidence.runs).toMatchObject([
    { label: 'installed-1.2.8', version: '1.2.8', normalQuit: true },
    { label: 'installed-1.2.9', version: '1.2.9', coldLinkOpenedOnce: true, normalQuit: true },
    { label: 'restarted-1.2.9', version: '1.2.9', coldLinkOpenedOnce: true, normalQuit: true },
  ]);
  expect(await readdir(join(release.toolsFolder, 'packaged-runtime'))).toContain('restarted-1.2.9-home.png');

  // Goes on with the same release, so it finds the machine as the run above has left it. Its
  // evidence has a file of its own, in which the list of runs stays empty.
  await inspectVisually(release);
  expect(await release.readEvidence('windows-visual-diagnostic')).toMatchObject({
    runs: [],
    visualWindow: { before: { visible: false }, after: { visible: true, focused: false } },
    priorFixtureAccountDeleted: true,
    priorFixtureCleanupNormalQuit: true,
  });
});

test('a build that quits with an error, loses its tab or opens a link twice fails', SLOW, async () => {
  await using release = await openTestRelease(folder, await sharedPackage());
  // Puts builds in place directly and calls the launches one by one over a single profile, so that
  // each fault meets the check that should find it.
  await drive(release, 'broken', async (driver) => {
    await copyPreparedProfile(driver.userDataFolder);
    // Exit handlers run when the process is already ending, so the build works as usual until then
    // and only its status turns into 3.
    await release.install('1.2.8', `process.on('exit', () => { process.exitCode = 3; });`);
    await expect(runBaseline(driver)).rejects.toThrow('quit with status 3');

    // Repeats the last argument: a start with one link becomes a start with the same link twice.
    await release.install('1.2.9', 'process.argv.push(process.argv.at(-1));');
    // The second time may come late on a busy machine.
    const patient = { ...release, limits: { ...release.limits, calm: 150_000 } };
    // Both wordings are right, because the second opening may be counted along with the first or
    // turn up later, within a calm time raised from 1 to 150 seconds.
    await expect(runCandidate({ ...driver, release: patient })).rejects.toThrow(/opened (?:2 times|again)/);

    // Deletes the stored session before the rest of the build runs, so the tab of the launch
    // before can't be found again.
    await release.install(
      '1.2.9',
      `import { globSync, rmSync } from 'node:fs';
      const { XDG_CONFIG_HOME: cwd } = process.env;
      for (const file of globSync('**/browser-session.json', { cwd })) rmSync(cwd + '/' + file);`,
    );
    await expect(runCandidate(driver)).rejects.toThrow('Prior native tab ID must survive the update');
  });
  const { runs } = await release.readEvidence('broken');
  // Each of these launches failed, so none may be noted as having quit normally.
  expect(runs.filter(({ normalQuit }) => normalQuit)).toEqual([]);
});

test('a profile that no earlier run of this release has left stays as it is', async () => {
  await using release = await openTestRelease(folder, await sharedPackage());
  // A file in the profile makes its folder exist, which is what leads the run to look for an
  // earlier proof.
  const kept = join(release.env.APPDATA ?? '', 'Orvan/kept');
  await mkdir(dirname(kept), { recursive: true });
  await writeFile(kept, '');
  // Freshness and home agree with this machine, so the refusal rests on the other commit and the
  // missing baseline launch.
  const proof = { freshProfile: true, isolatedHome: release.env.USERPROFILE, source: 'another', runs: [] };
  await writeFile(join(release.toolsFolder, 'windows-baseline-origin-proof.json'), JSON.stringify(proof));
  await expect(verifyInstalledRuntime(release)).rejects.toThrow('was not left by an earlier run');
  // Here the error names the account, not the profile: a wrong account is refused whatever the
  // proof says.
  const other = verifyInstalledRuntime({ ...release, runnerAccount: 'somebody' });
  await expect(other).rejects.toThrow('must be somebody');
  // Rejects if the file is gone, and so fails the test without an expect.
  await readFile(kept);
});
