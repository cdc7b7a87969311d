import { execFile } from 'node:child_process';
import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import * as v from 'valibot';

import { atomicWriteJson } from '#common/storage/atomic-write.ts';
import type { HostIdentity } from '../harness/host.ts';
import type { ReleaseSystem } from '../harness/system.ts';
import { type ContinuitySite, startContinuitySite } from './continuity-site.ts';

/** How long a driver waits, in milliseconds. */
export interface Limits {
  /** For whatever a build does in a moment. */
  readonly step: number;
  /** For Home to open, and for what needs the hosted service. */
  readonly home: number;
  readonly quit: number;
  /** For a link to be opened once more. */
  readonly calm: number;
}

export const RELEASE_MACHINE: Limits = { step: 45_000, home: 60_000, quit: 20_000, calm: 1_000 };

/** A release, and the machine that tries it. */
export interface WindowsRelease {
  readonly system: ReleaseSystem;
  readonly platform: NodeJS.Platform;
  /** Goes before the driver's own environment, for the driver and for what it starts. */
  readonly env: Readonly<Record<string, string>>;
  /** The only account whose data a driver may use up. */
  readonly runnerAccount: string;
  /** Holds the control file, what is downloaded, and the evidence. */
  readonly toolsFolder: string;
  /** Where every build is installed. */
  readonly installedFolder: string;
  /** The checkout that the candidate was built from, with what was built in it. */
  readonly releaseFolder: string;
  readonly baseline: {
    readonly version: string;
    /** Where everybody gets its installer. */
    readonly url: string;
  };
  readonly candidate: {
    readonly version: string;
    /** Its installer and the folder that this was made of, both in the release folder. */
    readonly installer: string;
    readonly canonicalBuild: string;
    /** Files that a build carries as they are in the checkout. */
    readonly sourceFiles: readonly string[];
  };
  /** The settings that its builds must come with, in the release folder. */
  readonly productionConfig: string;
  readonly brokerUrl: string;
  readonly accountUrl: string;
  readonly limits: Limits;
  /** Tells whoever watches how far the driver is. */
  readonly say: (line: string) => void;
}

/** What the drivers found out, as it is kept with the release. */
export interface WindowsEvidence {
  readonly isolatedHome: string;
  readonly source: string;
  readonly runs: (RunEntry | FailedRunEntry)[];
  priorFixtureAccountDeleted?: true;
  priorFixtureCleanupNormalQuit?: true;
  freshProfile?: true;
  installedArchiveMatchedCanonical?: true;
  sourceFilesMatch?: true;
  googleOAuthMode?: 'disabled';
  warmSecondInstanceOpenedOnce?: true;
  lastWindowCloseRequested?: true;
  lastWindowCloseQuitNormally?: true;
  reopenedAfterLastWindow?: true;
  syntheticAccountDeleted?: true;
  nativeExternalLinkLifecycleVerified?: true;
  productionOriginsVerified?: true;
  interactiveSession?: number;
  installerSha256?: string;
  visualWindow?: object;
}

export interface RunEntry extends Omit<HostIdentity, 'engine' | 'node'> {
  readonly label: string;
  readonly versions: { readonly engine: string; readonly node: string };
  readonly interactionMode: 'host-inspector-owned-window-page';
  readonly signedProductionHome: true;
  readonly browserCookieRetained: true;
  readonly backgroundOnly: true;
  readonly persistedNativeTabId: string;
  readonly coldLinkOpenedOnce?: true;
  normalQuit?: true;
}

interface FailedRunEntry {
  readonly label: string;
  readonly normalQuit: false;
}

const Digest = v.pipe(v.string(), v.regex(/^[\da-f]{64}$/));
const ControlFile = v.object({
  /** The commit that was frozen for the release. */
  source: v.pipe(v.string(), v.regex(/^[\da-f]{40}$/)),
  /** Of the candidate's installer. */
  sha256: Digest,
  /** Of the baseline's. */
  baselineSha256: Digest,
});

/** What both drivers work with from their first launch to their last. */
export interface WindowsDriver {
  readonly release: WindowsRelease;
  readonly control: v.InferOutput<typeof ControlFile>;
  /** Of the desktop that the driver runs on. */
  readonly session: number;
  readonly isolatedHome: string;
  /** Where a production build keeps its data. */
  readonly userDataFolder: string;
  readonly evidenceFolder: string;
  readonly evidence: WindowsEvidence;
  readonly site: ContinuitySite;
  /** The tab that the first launch has opened. */
  savedId?: string;
  saveEvidence(): Promise<void>;
}

/** Runs a driver's sequence on a machine that is fit for it, and writes down what it found, however it ends. */
export async function drive(
  release: WindowsRelease,
  evidenceName: string,
  sequence: (driver: WindowsDriver) => Promise<void>,
): Promise<void> {
  const { system, toolsFolder, releaseFolder } = release;
  if (release.platform !== 'win32') throw new Error('This driver verifies Windows builds on Windows');
  const env: NodeJS.ProcessEnv = { ...process.env, ...release.env };
  const controlText = await readFile(join(toolsFolder, 'windows-package-control.json'), 'utf8');
  const control = v.parse(ControlFile, JSON.parse(controlText));

  const session = await system.sessionOf(process.pid);
  if (!(session > 0)) throw new Error('Interactive Windows session is required');
  if (String(session) !== env.ORVAN_WINDOWS_TEST_SESSION)
    throw new Error(
      `The driver runs in session ${session}, not in the one that ORVAN_WINDOWS_TEST_SESSION names`,
    );
  const isolatedHome = withSlashes(env.USERPROFILE ?? '');
  if (!isolatedHome.toLowerCase().endsWith(`/${release.runnerAccount.toLowerCase()}`))
    throw new Error(`The driver uses up the data of its account, which must be ${release.runnerAccount}`);

  const evidenceFolder = join(toolsFolder, evidenceName);
  await mkdir(evidenceFolder, { recursive: true });
  const { stdout: source } = await promisify(execFile)('git', ['rev-parse', 'HEAD'], { cwd: releaseFolder });
  const site = await startContinuitySite();
  const evidence: WindowsEvidence = { isolatedHome, source: source.trim(), runs: [] };
  const saveEvidence = () => atomicWriteJson(join(evidenceFolder, 'result.json'), evidence);
  try {
    await sequence({
      release,
      control,
      session,
      isolatedHome,
      userDataFolder: join(env.APPDATA ?? '', 'Orvan'),
      evidenceFolder,
      evidence,
      site,
      saveEvidence,
    });
  } finally {
    await site.close();
    await saveEvidence();
  }
}

export function withSlashes(path: string): string {
  return path.replaceAll('\\', '/');
}
