import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const TIME_LIMIT_MS = 10_000;

/** What the script prints, on macOS. Values go in as arguments, never into the source. */
export async function runAppleScript(source: string, args: readonly string[] = []): Promise<string> {
  const { stdout } = await promisify(execFile)('/usr/bin/osascript', ['-e', source, '--', ...args], {
    timeout: TIME_LIMIT_MS,
  });
  return stdout.trim();
}
