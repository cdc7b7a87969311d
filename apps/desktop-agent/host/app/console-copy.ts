import { appendFileSync, chmodSync, existsSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';

import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { Installation } from './installation.ts';

const PRINTED = ['log', 'info', 'warn', 'error'] as const;

/** Where a development run leaves its console, unless it is a test or its launcher already keeps one. */
export function sourceDesktopLogFile(
  { packaged, applicationFolder }: Installation,
  env: Readonly<EnvironmentVariables> = process.env,
): string | undefined {
  if (packaged || env.ORVAN_ENV === 'test' || env.ORVAN_DESKTOP_LAUNCHER_LOG === '1') return undefined;
  return join(applicationFolder, '.orvan-data/logs/desktop-local.log');
}

/**
 * Lets every console line also reach the file, and the details nothing but the file: the terminal then shows what
 * its reader wants to know. A file that cannot be written changes nothing.
 */
export function copyConsoleTo(
  file: string,
  target: Pick<Console, (typeof PRINTED)[number] | 'debug'> = console,
): void {
  try {
    // It holds what the person says and is answered.
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    if (existsSync(file)) chmodSync(file, 0o600);
  } catch {
    return;
  }
  const keep = (level: string, args: readonly unknown[]) =>
    append(file, `${new Date().toISOString()} [${level}] ${args.map(asText).join(' ')}\n`);
  for (const level of PRINTED) {
    const print = target[level];
    target[level] = (...args: unknown[]) => {
      keep(level, args);
      print.apply(target, args);
    };
  }
  target.debug = (...args: unknown[]) => keep('debug', args);
}

function append(file: string, line: string): void {
  try {
    appendFileSync(file, line, { mode: 0o600 });
  } catch {
    // Printing goes on without the copy.
  }
}

function asText(value: unknown): string {
  if (value instanceof Error) return value.stack || value.message;
  if (typeof value === 'string') return value;
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}
