// On macOS a newly installed build takes the place of an older one that still runs. Either of the two may notice.
import { execFile, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { posix } from 'node:path';
import { promisify } from 'node:util';

import { type JsonRecord, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { hostLog } from './host-log.ts';
import { ORVAN_BUNDLE_ID } from './host-settings.ts';
import type { Installation } from './installation.ts';

const LONGEST_PATH = 4_096;
const ASK_LIMIT_MS = 10_000;
const STOP_LIMIT_MS = 12_000;

/** This process, and what it needs of its system to give way or take over. */
export interface RunningBuild extends Pick<Installation, 'version' | 'packaged'> {
  readonly platform: NodeJS.Platform;
  readonly executablePath: string;
  readonly pid: number;
  fileExists(path: string): boolean;
  /** The trimmed output of the system's scripting host. Fails on an error, and after the limit. */
  runAppleScript(args: readonly string[], limitMs: number): Promise<string>;
  /** Starts a program, without arguments, when this process ends. */
  relaunch(executablePath: string): void;
}

export function runningBuild({ version, packaged }: Installation): RunningBuild {
  return Object.freeze({
    version,
    packaged,
    platform: process.platform,
    executablePath: process.execPath,
    pid: process.pid,
    fileExists: existsSync,
    runAppleScript: async (args, timeout) =>
      (await promisify(execFile)('/usr/bin/osascript', args, { timeout })).stdout.trim(),
    // The new process waits for the instance lock, which ends with this one.
    relaunch: (path) => void process.once('exit', () => spawn(path, { detached: true, stdio: 'ignore' })),
  } satisfies RunningBuild);
}

/** The newer build that a later launch came from, given its launch data. */
export function newerMacOSInstallCandidate(
  build: RunningBuild,
  data: Readonly<JsonRecord>,
): { readonly version: string; readonly executablePath: string } | undefined {
  if (build.platform !== 'darwin' || !build.packaged || data.orvanPackaged !== true) return undefined;
  const version = textOf(data.orvanVersion).trim();
  if (!isNewerReleaseVersion(version, build.version)) return undefined;
  const executablePath = safeExecutablePath(textOf(data.orvanExecutablePath));
  const ownPath = safeExecutablePath(build.executablePath);
  if (!executablePath || !ownPath || posix.basename(executablePath) !== posix.basename(ownPath))
    return undefined;
  return build.fileExists(executablePath) ? Object.freeze({ version, executablePath }) : undefined;
}

/**
 * Takes over from an older version that runs, for a launch that found the lock taken. True when it has stopped that and
 * will be started again.
 */
export async function replaceOlderRunningMacOSInstance(build: RunningBuild): Promise<boolean> {
  if (build.platform !== 'darwin' || !build.packaged) return false;
  try {
    const question = `version of application id "${ORVAN_BUNDLE_ID}"`;
    const running = await build.runAppleScript(['-e', question], ASK_LIMIT_MS);
    if (!isNewerReleaseVersion(build.version, running)) return false;
    if (!(await stopOtherRunningOrvanApplications(build))) return false;
    hostLog.info(`Reopening newly installed ${build.version} after ${running}.`);
    build.relaunch(build.executablePath);
    return true;
  } catch (error) {
    hostLog.warn(`Could not hand off from the running version: ${errorMessage(error)}`);
    return false;
  }
}

/** Asks the others to quit in their own order, and waits ten seconds for them. */
const STOP_OTHERS = `ObjC.import('AppKit');
function run([pid, bundleId]) {
  const others = () =>
    ObjC.unwrap($.NSRunningApplication.runningApplicationsWithBundleIdentifier(bundleId)).filter(
      (application) => application.processIdentifier !== Number(pid),
    );
  for (const application of others()) application.terminate;
  for (let check = 0; check < 100; check++) {
    if (others().length === 0) return 'stopped';
    delay(0.1);
  }
  return 'active';
}`;

async function stopOtherRunningOrvanApplications(build: RunningBuild): Promise<boolean> {
  const args = ['-l', 'JavaScript', '-e', STOP_OTHERS, String(build.pid), ORVAN_BUNDLE_ID];
  return (await build.runAppleScript(args, STOP_LIMIT_MS).catch(() => '')) === 'stopped';
}

/** Whether one release version is newer than another. False as well when either is none: `1.2.3` or `1.2.3-beta.4`. */
export function isNewerReleaseVersion(candidate: string, current: string): boolean {
  const [one, other] = [candidate, current].map(supportedReleaseVersion);
  if (!one || !other) return false;
  const first = one.findIndex((number, index) => number !== other[index]);
  return (one[first] ?? 0) > (other[first] ?? 0);
}

/** Major, minor, patch and beta number. A release comes after all of its betas. */
function supportedReleaseVersion(text: string): readonly number[] | undefined {
  const [, ...parts] = /^(\d+)\.(\d+)\.(\d+)(?:-beta\.(0|[1-9]\d*))?$/.exec(text.trim()) ?? [];
  const numbers = parts.filter((part) => part !== undefined).map(Number);
  if (numbers.length === 0 || !numbers.every(Number.isSafeInteger)) return undefined;
  return numbers.length === 3 ? [...numbers, Number.POSITIVE_INFINITY] : numbers;
}

function safeExecutablePath(path: string): string {
  const isSafe = path.length <= LONGEST_PATH && !path.includes('\0') && posix.isAbsolute(path);
  return isSafe ? posix.normalize(path) : '';
}
