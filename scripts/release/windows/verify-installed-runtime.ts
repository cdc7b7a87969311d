/*
 * Takes one machine from an empty profile to the last release and on to the candidate, with the
 * same profile and installation folder throughout. The driver brings the expected commit and
 * digests in its control, and the steps note in its evidence what they have proved. A step that
 * finds a difference throws, so what follows it is neither run nor noted. The order matters: the
 * candidate is installed only after the baseline has run, and its launches meet what the baseline
 * has left.
 */
import { createWriteStream, existsSync } from 'node:fs';
import { glob, readFile, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { pipeline } from 'node:stream/promises';

import type { ReleaseConfig } from '../../../apps/desktop-agent/host/app/release-config.ts';
import { hashFile, hashFolder } from '../harness/digests.ts';
import { wait } from '../harness/wait.ts';
import { drive, type WindowsDriver, type WindowsEvidence, type WindowsRelease } from './driver.ts';
import { runBaseline, runCandidate, runRestartedCandidate } from './launches.ts';
import { deleteFixtureAccount, type Launch, type RunningBuild, run } from './run-build.ts';

const INSTALLED_MS = 120_000;

/** How a build's host decides that no window may come to the front. */
const BACKGROUND_TEST_MODE = 'env.ORVAN_RELEASE_CHANNEL === "test" && env.ORVAN_E2E_BACKGROUND === "1"';

/**
 * Installs the last release and the candidate over it, and proves that a person loses nothing on the way: their tab,
 * its cookie, and the links that they open from outside.
 */
export function verifyInstalledRuntime(release: WindowsRelease): Promise<void> {
  return drive(release, 'packaged-runtime', async (driver) => {
    const { control, evidence } = driver;
    const { baseline, candidate } = release;
    if (existsSync(driver.userDataFolder)) await removeEarlierProfile(driver);
    // Looks again after the removal, so a profile found later on can only come from this run.
    if (existsSync(driver.userDataFolder)) throw new Error('A fresh disposable Windows profile is required');
    evidence.freshProfile = true;
    if (evidence.source !== control.source)
      throw new Error('Installed candidate must correspond to the frozen source');

    await install(driver, await downloadBaseline(driver), baseline.version);
    // Comes before the first launch, since a baseline without this mode could bring its windows to
    // the front.
    await checkBackgroundTestMode(driver);
    await runBaseline(driver);

    release.say('Verifying canonical installer stream');
    const installer = join(release.releaseFolder, candidate.installer);
    // The digest is compared before the installer is started, so a file other than the frozen one
    // is never run here.
    await checkDigest(installer, control.sha256);
    release.say('Installing canonical candidate');
    await install(driver, installer, candidate.version);
    release.say('Checking installed candidate sources');
    await checkSources(driver);
    await runCandidate(driver);
    await runRestartedCandidate(driver);

    // These statements rest on the steps above: a run that has thrown doesn't get here.
    evidence.nativeExternalLinkLifecycleVerified = true;
    evidence.interactiveSession = driver.session;
    evidence.productionOriginsVerified = true;
    evidence.installerSha256 = control.sha256;
    release.say('Installed Windows update, restart, signed Home, and cold-link checks passed.');
  });
}

/** Removes the profile that an earlier run of this release has left, and no other. Its account goes first. */
async function removeEarlierProfile(driver: WindowsDriver): Promise<void> {
  const { release, isolatedHome, control } = driver;
  const { baseline, candidate, system, toolsFolder, installedFolder } = release;
  const proofText = await readFile(join(toolsFolder, 'windows-baseline-origin-proof.json'), 'utf8');
  const proof: WindowsEvidence = JSON.parse(proofText);
  // All of it must agree: a fresh profile at the start, the same home, the same commit, and a
  // baseline launch that quit normally. For baseline 1.2.8 that launch is labelled
  // installed-1.2.8, so a proof without runs is refused.
  const isOurs =
    proof.freshProfile === true &&
    proof.isolatedHome === isolatedHome &&
    proof.source === control.source &&
    proof.runs.some(
      ({ label, normalQuit }) => label === `installed-${baseline.version}` && normalQuit === true,
    );
  if (!isOurs) throw new Error('The profile on this machine was not left by an earlier run for this release');

  // The earlier run may have stopped before or after the update, so either version of this release
  // may be installed, but no third one.
  const version = await system.versionOf(system.installed(installedFolder));
  if (![baseline.version, candidate.version].includes(version))
    throw new Error(`The installed build is version ${version}`);
  await cleanUpFixture(driver, { label: 'cleanup-existing-fixture', version });
  // Comes last: when the cleanup throws, the profile stays, and with it what a further attempt at
  // deleting the account needs.
  await rm(driver.userDataFolder, { recursive: true });
}

/** A launch that only deletes the account that an earlier one has made. */
export async function cleanUpFixture(
  driver: WindowsDriver,
  launch: Pick<Launch, 'label' | 'version'>,
  before?: (running: RunningBuild) => Promise<void>,
): Promise<void> {
  await run(driver, { ...launch, quitTimeoutMessage: 'Fixture cleanup quit timed out' }, async (running) => {
    // A caller's own step sees the running build while the account still exists.
    await before?.(running);
    await deleteFixtureAccount(driver, running, { detailed: true });
  });
  // Noted only once the launch has ended without an error, and saved at once.
  driver.evidence.priorFixtureAccountDeleted = true;
  driver.evidence.priorFixtureCleanupNormalQuit = true;
  await driver.saveEvidence();
}

async function downloadBaseline({ release, control }: WindowsDriver): Promise<string> {
  const { url } = release.baseline;
  // Only the path of the address gives the name: one that ends in /Orvanta-1.2.8-x64.exe is stored
  // under that last part, without any query.
  const installer = join(release.toolsFolder, basename(new URL(url).pathname));
  const response = await fetch(url);
  if (response.status !== 200 || !response.body)
    throw new Error(`${url} answers with status ${response.status}`);
  await pipeline(response.body, createWriteStream(installer, { mode: 0o755 }));
  // Hashes the file as it lies on the disk after the stream has ended, so a download that was cut
  // short fails here too.
  await checkDigest(installer, control.baselineSha256);
  return installer;
}

async function checkDigest(file: string, expected: string): Promise<void> {
  const digest = await hashFile(file);
  if (digest !== expected) throw new Error(`${basename(file)} has the digest ${digest}, not ${expected}`);
}

async function install(
  { release, evidence }: WindowsDriver,
  installer: string,
  version: string,
): Promise<void> {
  const { system, installedFolder, releaseFolder, candidate } = release;
  const build = await system.install(installer, installedFolder);
  const checkVersion = async () => {
    const found = await system.versionOf(build);
    if (found !== version) throw new Error(`It is ${found}, not ${version}`);
  };
  await wait(checkVersion, 'Installed package version', INSTALLED_MS);

  // Only the candidate has a canonical build in the release folder to be compared with.
  if (version === candidate.version) {
    const canonicalBuild = system.installed(join(releaseFolder, candidate.canonicalBuild));
    // Hashed once, as the canonical build stays the same, while compare hashes the installed
    // folder anew at each call.
    const canonical = await hashFolder(canonicalBuild.applicationFolder);
    const compare = async () => {
      if ((await hashFolder(build.applicationFolder)) !== canonical) throw new Error('They differ');
    };
    await wait(compare, 'Installed canonical archive bytes', INSTALLED_MS);
    evidence.installedArchiveMatchedCanonical = true;
  }

  // The key comes from the production file, but the environment and both addresses come from the
  // release, so a mistake in that file's addresses can't vouch for itself.
  const production = await readConfig(join(releaseFolder, release.productionConfig));
  const installed = await readInstalledConfig(release);
  const expected: ReleaseConfig = {
    environment: 'production',
    brokerUrl: release.brokerUrl,
    accountUrl: release.accountUrl,
    configSigningPublicKey: production.configSigningPublicKey,
  };
  // An absent value fails too. Without that test a key missing on both sides would count as equal.
  for (const [key, value] of Object.entries(expected))
    if (!value || installed[key as keyof ReleaseConfig] !== value)
      throw new Error(`The installed build has another ${key} than production`);
}

async function checkBackgroundTestMode({ release }: WindowsDriver): Promise<void> {
  const { applicationFolder } = release.system.installed(release.installedFolder);
  // One file with exactly this text is enough. If none has it, or the pattern finds no file, the
  // loop runs out and the error follows.
  for await (const file of glob(join(applicationFolder, 'dist/node/*.js')))
    if ((await readFile(file, 'utf8')).includes(BACKGROUND_TEST_MODE)) return;
  throw new Error('Installed baseline must support background test mode');
}

async function checkSources({ release, evidence }: WindowsDriver): Promise<void> {
  const { applicationFolder } = release.system.installed(release.installedFolder);
  for (const path of release.candidate.sourceFiles) {
    const files = [join(applicationFolder, path), join(release.releaseFolder, path)];
    const [packaged, source] = await Promise.all(files.map(hashFile));
    if (packaged !== source) throw new Error(`Packaged source mismatch: ${path}`);
  }
  evidence.sourceFilesMatch = true;
  const { googleOAuthMode } = await readInstalledConfig(release);
  // A configuration that doesn't name a mode counts as disabled; any other mode than that is
  // refused.
  if ((googleOAuthMode || 'disabled') !== 'disabled')
    throw new Error(`Signing in with Google is ${googleOAuthMode}, not disabled`);
  evidence.googleOAuthMode = 'disabled';
}

/**
 * The configuration lies beside the application folder, not in it, so the digest of that folder
 * doesn't cover it and its values are compared on their own.
 */
function readInstalledConfig({ system, installedFolder }: WindowsRelease): Promise<ReleaseConfig> {
  return readConfig(join(system.installed(installedFolder).resourcesFolder, 'release-config.json'));
}

async function readConfig(file: string): Promise<ReleaseConfig> {
  return JSON.parse(await readFile(file, 'utf8'));
}
