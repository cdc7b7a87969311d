import { execFile, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { promisify } from 'node:util';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startTestShell } from '../testing/test-shell.ts';

const hasDesktop = ['Xvfb', 'openbox', 'xdotool'].every((name) => spawnSync('which', [name]).status === 0);
const xdotool = async (...args: string[]) => (await promisify(execFile)('xdotool', args)).stdout.trim();

test.skipIf(!hasDesktop)('a hidden window is shown without taking the keyboard from another', async () => {
  const display = spawn('Xvfb', ['-displayfd', '1', '-noreset'], { stdio: ['ignore', 'pipe', 'ignore'] });
  onTestFinished(() => void display.kill());
  vi.stubEnv('DISPLAY', `:${String(await once(display.stdout, 'data')).trim()}`);
  vi.stubEnv('XDG_SESSION_TYPE', 'x11');
  vi.stubEnv('WAYLAND_DISPLAY', undefined);
  onTestFinished(() => void vi.unstubAllEnvs());
  const manager = spawn('openbox', { stdio: 'ignore' });
  onTestFinished(() => void manager.kill());
  await vi.waitFor(() => xdotool('get_num_desktops'), { timeout: 20_000 });

  await using started = await startTestShell({ headless: false });
  const { windows } = started.shell;
  const page = { partition: 'ui' };
  const typing = await windows.open({ title: 'Typing', show: 'focused', page });
  const quiet = await windows.open({ title: 'Quiet', page });
  const active = () => xdotool('getactivewindow', 'getwindowname').catch(() => '');
  const isMapped = () => xdotool('search', '--onlyvisible', '--name', 'Quiet$').then(Boolean, () => false);
  await expect.poll(isMapped, { timeout: 10_000 }).toBe(false);
  await typing.focus();
  await expect.poll(active, { timeout: 10_000 }).toBe('Orvanta - Typing');

  await quiet.show({ focus: false });
  await expect.poll(isMapped, { timeout: 10_000 }).toBe(true);
  expect([quiet.state.visible, await active()]).toEqual([true, 'Orvanta - Typing']);
  await quiet.focus();
  await expect.poll(active, { timeout: 10_000 }).toBe('Orvanta - Quiet');
});
