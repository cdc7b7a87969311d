import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { promisify } from 'node:util';
import { onTestFinished, vi } from 'vitest';

import { hasPrograms } from '../../../../tests/peers/programs.ts';

/** Tests of windows on a real desktop are passed over without these programs. */
export const hasTestDesktop = hasPrograms('Xvfb', 'openbox', 'xdotool');

export const xdotool = async (...args: string[]) =>
  (await promisify(execFile)('xdotool', args)).stdout.trim();

/**
 * Gives the desktop's keyboard keys for accents. A key that it lacks `xdotool` adds only for the moment of its press,
 * and the engine on a busy machine reads the letter after that.
 */
export const addAccentKeys = () => promisify(execFile)('setxkbmap', ['us', '-variant', 'intl']);

/** An X11 desktop with a window manager that nobody sees, until the test is over. */
export async function startTestDesktop(): Promise<void> {
  const display = spawn('Xvfb', ['-displayfd', '1', '-noreset'], { stdio: ['ignore', 'pipe', 'ignore'] });
  onTestFinished(() => void display.kill());
  vi.stubEnv('DISPLAY', `:${String(await once(display.stdout, 'data')).trim()}`);
  vi.stubEnv('XDG_SESSION_TYPE', 'x11');
  vi.stubEnv('WAYLAND_DISPLAY', undefined);
  onTestFinished(() => void vi.unstubAllEnvs());
  const manager = spawn('openbox', { stdio: 'ignore' });
  onTestFinished(() => void manager.kill());
  await vi.waitFor(() => xdotool('get_num_desktops'));
}
