import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { hostLog } from './host-log.ts';

/** Without a display to draw on, or when asked to, the application runs unseen. */
export function runsWithoutDisplay(
  env: Readonly<EnvironmentVariables> = process.env,
  platform = process.platform,
): boolean {
  if (env.ORVAN_HEADLESS === '1') return true;
  if (platform !== 'linux' || env.DISPLAY || env.WAYLAND_DISPLAY) return false;
  hostLog.info('There is no display here, so the window cannot be seen.');
  return true;
}
