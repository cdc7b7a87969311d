import type { EnvironmentVariables } from '#shared/processes/environment.ts';

/** Whether the application runs unseen: without a display to draw on, or when asked to. */
export function runsWithoutDisplay(
  env: Readonly<EnvironmentVariables> = process.env,
  platform = process.platform,
): boolean {
  if (env.ORVAN_HEADLESS === '1') return true;
  return platform === 'linux' && !env.DISPLAY && !env.WAYLAND_DISPLAY;
}
