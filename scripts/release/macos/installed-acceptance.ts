import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { atomicWriteJson } from '#common/storage/atomic-write.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { hashFile, hashFolder } from '../harness/digests.ts';
import type { InstalledBuild, ReleaseSystem } from '../harness/system.ts';
import { startFixtureServer } from './fixture-server.ts';
import { createLaunches, type Limits, type RunEntry } from './launches.ts';

/** What is to be accepted, and where it lies on the release machine. */
export interface AcceptedRelease {
  readonly version: string;
  /** The commit that it was built from. */
  readonly source: string;
  /** Its checkout, in which it was built. */
  readonly buildFolder: string;
  readonly outputFolder: string;
  /** The outputs that are part of the update feed. */
  readonly feedNames: RegExp;
  /** For each processor, in the order in which they are tried. */
  readonly packages: readonly ReleasePackage[];
  readonly previous: {
    readonly version: string;
    readonly package: string;
    /** The published list of digests, and the package's name in it. */
    readonly checksumsUrl: string;
    readonly publishedName: string;
  };
  /** The folder whose installed application must stay as it is. */
  readonly protectedFolder: string;
  /** An address that nobody can have. */
  readonly savedAppUrl: string;
  /** Receives `installed-runtime.json` and the pictures. */
  readonly evidenceFolder: string;
}

export interface ReleasePackage {
  readonly arch: string;
  readonly package: string;
  /** The folder with the build that was packed. */
  readonly canonicalFolder: string;
}

export interface EvidenceReport {
  readonly version: string;
  readonly source: string;
  readonly isolatedHome: string;
  readonly filesystemSandbox: false;
  readonly mockKeychain: true;
  readonly physicalIntel: false;
  readonly runs: RunEntry[];
  readonly protectedInstalledAppBefore: string;
  previousPublicArtifactVerified?: true;
  syntheticAccountDeleted?: true;
  protectedInstalledAppUnchanged?: true;
  passed?: boolean;
  error?: string;
}

/**
 * Installs the previous release, lets it update itself to this one, and installs this one anew for every processor: all
 * on one profile, in a home of its own, which must keep everything that was in it.
 */
export async function installedAcceptance(
  release: AcceptedRelease,
  system: ReleaseSystem,
  { say = console.log, limits }: { say?: (line: string) => void; limits?: Limits } = {},
): Promise<void> {
  const digestOf = (build: InstalledBuild) => hashFolder(build.applicationFolder);
  const protectedBuild = system.installed(release.protectedFolder);
  const protectedInstalledAppBefore = await digestOf(protectedBuild);
  const home = await mkdtemp(join(tmpdir(), 'orvanta-131-installed-'));
  const report: EvidenceReport = {
    version: release.version,
    source: release.source,
    isolatedHome: home,
    filesystemSandbox: false,
    mockKeychain: true,
    physicalIntel: false,
    runs: [],
    protectedInstalledAppBefore,
  };
  const writeReport = () => atomicWriteJson(join(release.evidenceFolder, 'installed-runtime.json'), report);
  const fixtures = await startFixtureServer({ folder: release.outputFolder, names: release.feedNames });
  const { run } = createLaunches({ release, system, home, fixtures, report, writeReport, say, limits });

  async function verify(): Promise<void> {
    await verifyPublished(release.previous);
    report.previousPublicArtifactVerified = true;

    const updating = join(home, 'candidate-install');
    const previous = await system.install(release.previous.package, updating);
    await run(previous, `installed-${release.previous.version}`, release.previous.version, {
      feedUpgrade: true,
    });
    await run(previous, `upgraded-${process.arch}-${release.version}`, release.version, { cold: true });
    await rm(updating, { recursive: true });

    for (const { arch, package: packageFile } of release.packages) {
      const folder = join(home, `final-${arch}`);
      const build = await system.install(packageFile, folder);
      const isLast = arch === release.packages.at(-1)?.arch;
      const entry = await run(build, `dmg-${arch}-${release.version}`, release.version, {
        deletesAccount: isLast,
      });
      entry.installedFromFinalDmg = true;
      await rm(folder, { recursive: true });
    }

    if ((await digestOf(protectedBuild)) !== report.protectedInstalledAppBefore)
      throw new Error('Installed application unchanged');
    report.protectedInstalledAppUnchanged = true;
  }

  try {
    await verify();
    report.passed = true;
  } catch (error) {
    report.passed = false;
    report.error = errorMessage(error);
    throw error;
  } finally {
    await writeReport();
    await fixtures.close();
    await rm(home, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** Fails unless the package is the one that the public can download. */
async function verifyPublished(previous: AcceptedRelease['previous']): Promise<void> {
  const response = await fetch(previous.checksumsUrl);
  if (!response.ok) throw new Error(`The published checksums are unavailable: status ${response.status}.`);
  const line = (await response.text())
    .split('\n')
    .find((one) => one.trimEnd().endsWith(previous.publishedName));
  if (!line) throw new Error('Previous public checksum present');
  const [published] = line.trim().split(/\s+/);
  if (published !== (await hashFile(previous.package)))
    throw new Error('The previous package is not the published one.');
}
