import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { LoginItem, LoginItemState, Outcome } from '../types/index.ts';
import { runProgram } from './run-program.ts';

/**
 * Starts the application at login on macOS, which starts what lies in the person's folder of launch agents, unless it
 * has been told not to.
 */
export function createMacLoginItem(
  name: string,
  command: readonly string[],
  folder = join(homedir(), 'Library/LaunchAgents'),
  run: typeof runProgram = runProgram,
): LoginItem {
  const label = `${name.toLowerCase().replaceAll(/[^a-z0-9]+/g, '-')}.login`;
  const path = join(folder, `${label}.plist`);
  const session = `gui/${process.getuid?.()}`;
  const launchctl = (...args: string[]) => run('/bin/launchctl', args, { timeoutMs: 5_000 });

  async function read(): Promise<Outcome<LoginItemState>> {
    const registered = await readFile(path).then(
      () => true,
      () => false,
    );
    if (!registered) return { ok: true, value: { registered, enabled: false, needsApproval: false } };
    const { exitCode, output, complaint } = await launchctl('print-disabled', session);
    if (exitCode !== 0) return { ok: false, code: 'failed', message: complaint };
    const needsApproval = new RegExp(`"${label}" => (?:true|disabled)`).test(output);
    return { ok: true, value: { registered, enabled: !needsApproval, needsApproval } };
  }

  async function set(enabled: boolean) {
    try {
      if (enabled) {
        await mkdir(folder, { recursive: true });
        await writeFile(path, launchAgent(label, command));
      } else await rm(path, { force: true });
      return { ok: true } as const;
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      return { ok: false, code: 'failed', message } as const;
    }
  }

  return Object.freeze({ read, set });
}

function launchAgent(label: string, command: readonly string[]): string {
  const words = command.map((word) => `    <string>${escaped(word)}</string>\n`).join('');
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>Label</key>
  <string>${label}</string>
  <key>ProgramArguments</key>
  <array>
${words}  </array>
  <key>RunAtLoad</key>
  <true/>
  <key>ProcessType</key>
  <string>Interactive</string>
</dict>
</plist>
`;
}

function escaped(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}
