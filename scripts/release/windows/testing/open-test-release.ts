/*
 * Builds a complete release in one folder: a running service, a site that offers the baseline, the
 * unpacked candidate with its installer, and a control file with the commit and the digests. The
 * system's install reads an installer's text back as build changes and applies them to the
 * package's tree. Files must be in place before they are committed or hashed, which sets the order
 * of the steps. Disposing of the release stops the site and the service, but leaves the folder to
 * the caller.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { cp, mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { startTestSite } from '../../../../apps/desktop-agent/shell/testing/test-site.ts';
import type { BuiltPackage } from '../../../package/build-package.ts';
import { hashFile } from '../../harness/digests.ts';
import type { InstalledBuild } from '../../harness/system.ts';
import { linuxSystem } from '../../linux/system.ts';
import { startProductionService } from '../../testing/production-service.ts';
import { type BuildChanges, makeBuild } from '../../testing/release-build.ts';
import type { Limits, WindowsEvidence, WindowsRelease } from '../driver.ts';

/**
 * Has to be disposed of, as by `await using`, because a site and a service run behind it.
 */
export interface TestRelease extends WindowsRelease, AsyncDisposable {
  /** Puts a build with a fault in the place of the installed one: code that runs before everything else of it. */
  install(version: string, fault: string): Promise<void>;
  /** What a driver has written down. */
  readEvidence(name: string): Promise<WindowsEvidence>;
}

/** The machine may be busy. */
const PATIENT: Limits = { step: 150_000, home: 150_000, quit: 100_000, calm: 1_000 };
/**
 * These paths hold both inside a build's application folder and in the release folder, so one list
 * serves for copying, committing and comparing.
 */
const SOURCE_FILES = ['apps/desktop-agent/renderer/public/index.html'];
const BASELINE = 'Orvanta-1.2.8-x64.exe';
const CANDIDATE = 'Orvanta-1.2.9-x64.exe';

/**
 * A release machine in a folder. Its builds are the Linux package, and an installer is a file that says in what its
 * build differs from that.
 */
export async function openTestRelease(folder: string, { tree }: BuiltPackage): Promise<TestRelease> {
  const home = join(folder, 'release-runner');
  const toolsFolder = join(folder, 'tools');
  const releaseFolder = join(folder, 'release');
  const installedFolder = join(folder, 'installed');
  await Promise.all([home, toolsFolder, releaseFolder].map((path) => mkdir(path, { recursive: true })));
  const service = await startProductionService(folder);
  const releaseConfig = service.config;

  async function install(changes: BuildChanges): Promise<InstalledBuild> {
    // The old build goes first, so that no file of it, nor a fault put into it, lasts into the
    // next one. The first call finds no folder yet, which force allows.
    await rm(installedFolder, { recursive: true, force: true });
    return makeBuild(tree, installedFolder, changes);
  }

  // The site sends this very text and the control file holds its digest, so a complete download
  // matches byte for byte.
  const baseline = JSON.stringify({ version: '1.2.8', releaseConfig } satisfies BuildChanges);
  const downloads = await startTestSite({ [`/${BASELINE}`]: (_request, response) => response.end(baseline) });

  const candidate: BuildChanges = { version: '1.2.9', releaseConfig };
  // The unpacked build and the installer come from the same changes, so what is installed later
  // can have the same digest as the canonical build.
  await makeBuild(tree, join(releaseFolder, 'unpacked'), candidate);
  await writeFile(join(releaseFolder, CANDIDATE), JSON.stringify(candidate));
  await writeFile(join(releaseFolder, 'production.json'), JSON.stringify(service.config));
  // The sources are taken from the package itself, and have to be here before commit adds them.
  for (const file of SOURCE_FILES)
    await cp(join(tree, 'resources/app', file), join(releaseFolder, file), { recursive: true });
  const control = {
    source: commit(releaseFolder, SOURCE_FILES),
    sha256: await hashFile(join(releaseFolder, CANDIDATE)),
    baselineSha256: createHash('sha256').update(baseline).digest('hex'),
  };
  await writeFile(join(toolsFolder, 'windows-package-control.json'), JSON.stringify(control));

  const { brokerUrl = '', accountUrl = '' } = service.config;
  const variables = linuxSystem.homeVariables(home);
  return Object.freeze<TestRelease>({
    system: {
      ...linuxSystem,
      // Stands after the spread to replace the Linux installation. The folder that a caller passes
      // is left aside: builds go to installedFolder, the folder that the release names as well.
      install: async (installer) => install(JSON.parse(await readFile(installer, 'utf8'))),
    },
    platform: 'win32',
    env: {
      ...variables,
      ...service.env,
      USERPROFILE: home,
      APPDATA: variables.XDG_CONFIG_HOME ?? '',
      ORVAN_WINDOWS_TEST_SESSION: String(await linuxSystem.sessionOf(process.pid)),
      ORVAN_HEADLESS: '1',
      TMPDIR: folder,
    },
    runnerAccount: 'release-runner',
    toolsFolder,
    installedFolder,
    releaseFolder,
    baseline: { version: '1.2.8', url: `${downloads.origin}/${BASELINE}` },
    candidate: {
      version: '1.2.9',
      installer: CANDIDATE,
      canonicalBuild: 'unpacked',
      sourceFiles: SOURCE_FILES,
    },
    productionConfig: 'production.json',
    brokerUrl,
    accountUrl,
    limits: PATIENT,
    say() {},
    // Needs no installer and no digest: the fault goes straight into the build.
    install: async (version, fault) => void (await install({ version, releaseConfig, fault })),
    readEvidence: async (name) => JSON.parse(await readFile(join(toolsFolder, name, 'result.json'), 'utf8')),
    async [Symbol.asyncDispose]() {
      await downloads[Symbol.asyncDispose]();
      await service[Symbol.asyncDispose]();
    },
  });
}

/** The commit's name. */
function commit(folder: string, files: readonly string[]): string {
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, encoding: 'utf8' });
  git('init', '--quiet');
  git('add', ...files);
  // Name and address are given for this one command, so the commit also works where git has none
  // configured.
  git('-c', 'user.name=Test', '-c', 'user.email=test@example.com', 'commit', '--quiet', '-m', 'Release');
  // Git ends the name with a line break, which must not get into the control file.
  return git('rev-parse', 'HEAD').trim();
}
