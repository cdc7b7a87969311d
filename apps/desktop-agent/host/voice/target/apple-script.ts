import { execFile } from 'node:child_process';

const LIMIT_MS = 10_000;

/** The script's answer. The arguments reach its run handler as texts and never become part of it. */
export type RunAppleScript = (source: string, args?: readonly string[]) => Promise<string>;

export const runAppleScript: RunAppleScript = (source, args = []) =>
  new Promise((resolve, reject) => {
    const options = { timeout: LIMIT_MS };
    execFile('/usr/bin/osascript', ['-e', source, ...args], options, (error, output, complaint) => {
      // The error's own message repeats the command, and so what was dictated.
      if (error) reject(new Error(complaint.trim() || `osascript ended with ${error.code ?? error.signal}.`));
      else resolve(output.trim());
    });
  });

/** Whether the system refused because the person hasn't allowed us to control other applications. */
export function lacksAccessibility(failure: string): boolean {
  return /not authorized|not allowed|assistive access|1743|1002/i.test(failure);
}
