import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';

import type { InstalledBuild } from './system.ts';

export interface LaunchOptions {
  readonly inspectorPort: number;
  /** The host waits before its first line until an inspector lets it go on. */
  readonly paused?: boolean;
  readonly debuggingPort: number;
  /** On top of the driver's own; undefined takes one away. */
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly switches?: readonly string[];
  /** An address to open, as the system would hand it over. */
  readonly url?: string;
  readonly workingFolder?: string;
}

/** What a release machine sets for source builds and other tests. A release knows its service and keys by itself. */
const FOREIGN_SETTINGS = [
  'NODE_OPTIONS',
  'ORVAN_DATA_DIR',
  'ORVAN_RELEASE_TEST_ACCOUNT_TOKENS',
  'ORVAN_RUN_LIVE_AI_TESTS',
  'ORVAN_AI_BROKER_URL',
  'ORVAN_AI_BROKER_TOKEN',
  'ORVAN_CONFIG_SIGNING_PUBLIC_KEY',
  'ORVAN_RELEASE_CONFIG_SIGNING_PUBLIC_KEY',
  'ORVAN_SOURCE_DESKTOP',
];

const BACKGROUND_SWITCHES = [
  '--use-mock-keychain',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
  '--disable-background-timer-throttling',
];

const TERMINATION_MS = 1_000;

export function launchBuild(build: InstalledBuild, options: LaunchOptions): ChildProcess {
  const inspect = options.paused ? '--inspect-brk' : '--inspect';
  const args = [
    `${inspect}=127.0.0.1:${options.inspectorPort}`,
    ...build.entry,
    ...BACKGROUND_SWITCHES,
    ...(options.switches ?? []),
    ...(options.url ? [options.url] : []),
  ];
  const child = spawn(build.program, args, {
    cwd: options.workingFolder,
    stdio: 'ignore',
    env: {
      ...process.env,
      ...Object.fromEntries(FOREIGN_SETTINGS.map((name) => [name, undefined])),
      ORVAN_ENV: 'production',
      ORVAN_REMOTE_DEBUGGING_PORT: String(options.debuggingPort),
      ...options.env,
    },
  });
  // One that could not be started has ended; whoever connects to it finds out.
  child.on('error', () => {});
  return child;
}

export function hasEnded(child: ChildProcess): boolean {
  return child.exitCode !== null || child.signalCode !== null || child.pid === undefined;
}

/**
 * Asks a build to quit and waits until it has, with status 0. `leave` closes the connections to it: a process does not
 * end while its inspector is in use.
 */
export async function quitNormally(
  child: ChildProcess,
  steps: { readonly ask: () => Promise<unknown>; readonly leave: () => unknown },
  timeoutMs: number,
  timeoutMessage: string,
): Promise<void> {
  const exited = hasEnded(child) ? Promise.resolve() : once(child, 'exit');
  await steps.ask();
  await steps.leave();
  const timer = new AbortController();
  const late = sleep(timeoutMs, 'late', { signal: timer.signal }).catch(() => undefined);
  if ((await Promise.race([exited, late])) === 'late') throw new Error(timeoutMessage);
  timer.abort();
  if (child.exitCode !== 0)
    throw new Error(`The application quit with ${child.signalCode ?? `status ${child.exitCode}`}.`);
}

/** Ends whatever still runs of a launch that went wrong. */
export async function terminate(child: ChildProcess): Promise<void> {
  if (hasEnded(child)) return;
  const exited = once(child, 'exit');
  child.kill('SIGTERM');
  await Promise.race([exited, sleep(TERMINATION_MS, undefined, { ref: false })]);
  if (!hasEnded(child)) child.kill('SIGKILL');
  await exited;
}
