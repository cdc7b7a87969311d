import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { SystemEvents } from '../types/index.ts';

type Signal = Exclude<keyof SystemEvents, 'online'>;

const SIGNALS: readonly (readonly [pattern: RegExp, signal: Signal])[] = [
  [/Manager\.PrepareForSleep \(true,?\)/, 'suspended'],
  [/Manager\.PrepareForSleep \(false,?\)/, 'resumed'],
  [/Session\.Lock \(\)/, 'locked'],
  [/Session\.Unlock \(\)/, 'unlocked'],
];

/** Hears the login service of Linux desktops; where there is none nothing is ever told. */
export function watchSession(tell: (signal: Signal) => void): void {
  const monitor = spawn('gdbus', ['monitor', '--system', '--dest', 'org.freedesktop.login1'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  monitor.on('error', () => {});
  monitor.unref();
  process.once('exit', () => monitor.kill());
  createInterface({ input: monitor.stdout }).on('line', (line) => {
    const signal = readSignal(line);
    if (signal) tell(signal);
  });
}

export function readSignal(line: string): Signal | undefined {
  return SIGNALS.find(([pattern]) => pattern.test(line))?.[1];
}
