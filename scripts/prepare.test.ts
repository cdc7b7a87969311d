import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';

// What npm does: it waits for a shell that waits for the script.
const LIKE_NPM = `
  const shell = require('node:child_process').spawn('sh', ['-c', 'node scripts/prepare.mjs fixtures/until-told; :'], {
    stdio: 'inherit',
    env: { ...process.env, npm_lifecycle_event: 'start' },
  });
  process.on('SIGTERM', () => shell.kill());
  shell.on('exit', () => process.exit());
`;

test.skipIf(process.platform !== 'linux').each(['SIGTERM', 'SIGKILL'] as const)(
  'the application ends in order when npm gets a %s',
  async (signal) => {
    const npm = spawn(process.execPath, ['-e', LIKE_NPM], {
      cwd: fileURLToPath(new URL('..', import.meta.url)),
      stdio: ['ignore', 'pipe', 'inherit'],
      detached: true,
    });
    onTestFinished(() => endGroup(npm.pid));
    const output: string[] = [];
    npm.stdout.setEncoding('utf8').on('data', (text: string) => {
      output.push(text.trim());
      if (output.length === 1) npm.kill(signal);
    });
    // Everything that was started holds the pipe open until it ends.
    await once(npm, 'close');
    expect(output).toEqual(['running', 'ended in order']);
  },
);

/** Whatever a failed test has left running. */
function endGroup(pid: number | undefined): void {
  try {
    if (pid) process.kill(-pid, 'SIGKILL');
  } catch {
    // Nothing was left.
  }
}
