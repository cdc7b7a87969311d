// Where windows sit and how big they are.
import { isDeepStrictEqual } from 'node:util';

import type { Bounds, Screens, ShellWindow, Size } from '#shell/types/index.ts';

export const FULL_WINDOW_MIN_SIZE: Size = { width: 1080, height: 720 };
const LARGEST_FIRST_WINDOW: Size = { width: 1500, height: 960 };
const MARGIN = 32;

const LARGEST_ONBOARDING_CARD: Size = { width: 1120, height: 752 };
const ONBOARDING_MIN_SIZE: Size = { width: 800, height: 560 };

export interface WindowGeometry {
  readonly bounds: Bounds;
  readonly minSize: Size;
}

/** The place of a new window: centred, with a little of the desktop around it even on a small screen. */
export function mainWindowGeometry(workArea: Bounds): WindowGeometry {
  const room = { width: Math.max(1, workArea.width - MARGIN), height: Math.max(1, workArea.height - MARGIN) };
  const size = atMost(LARGEST_FIRST_WINDOW, room);
  return { bounds: centred(size, workArea), minSize: atMost(FULL_WINDOW_MIN_SIZE, size) };
}

export function onboardingWindowGeometry(workArea: Bounds): WindowGeometry {
  const size = atMost(LARGEST_ONBOARDING_CARD, workArea);
  return { bounds: centred(size, workArea), minSize: atMost(ONBOARDING_MIN_SIZE, size) };
}

/** Shrinks the rectangle to the work area, then moves it inside. */
export function fitWindowBounds(bounds: Bounds, workArea: Bounds): Bounds {
  const { width, height } = atMost(bounds, workArea);
  return {
    x: Math.max(workArea.x, Math.min(bounds.x, workArea.x + workArea.width - width)),
    y: Math.max(workArea.y, Math.min(bounds.y, workArea.y + workArea.height - height)),
    width,
    height,
  };
}

/** The place of an ordinary window that was left at these bounds. */
export function geometryIn(bounds: Bounds, workArea: Bounds): WindowGeometry {
  return { bounds: fitWindowBounds(bounds, workArea), minSize: atMost(FULL_WINDOW_MIN_SIZE, workArea) };
}

export function atMost(size: Size, limit: Size): Size {
  return { width: Math.min(size.width, limit.width), height: Math.min(size.height, limit.height) };
}

function centred({ width, height }: Size, area: Bounds): Bounds {
  const x = Math.round(area.x + (area.width - width) / 2);
  return { x, y: Math.round(area.y + (area.height - height) / 2), width, height };
}

/** The work area of the display that has most of the rectangle; of the nearest one when none has any of it. */
export function workAreaMatching(screens: Pick<Screens, 'displays' | 'primary'>, bounds: Bounds): Bounds {
  function match(area: Bounds): number {
    const across = Math.min(area.x + area.width, bounds.x + bounds.width) - Math.max(area.x, bounds.x);
    const down = Math.min(area.y + area.height, bounds.y + bounds.height) - Math.max(area.y, bounds.y);
    return across > 0 && down > 0 ? across * down : -Math.hypot(Math.min(across, 0), Math.min(down, 0));
  }
  const [best = screens.primary] = screens.displays.toSorted((a, b) => match(b.bounds) - match(a.bounds));
  return best.workArea;
}

/** Gives the window this geometry, or lets it keep its own, as far as the display that it lies on allows. */
export async function fitWindow(
  window: ShellWindow,
  { bounds, minSize }: Partial<WindowGeometry>,
  screens: Pick<Screens, 'displays' | 'primary'>,
): Promise<void> {
  const workArea = workAreaMatching(screens, bounds ?? window.state.bounds);
  await window.setMinSize(atMost(minSize ?? window.minSize, workArea));
  // One that no longer fills its display may have got its own size only now.
  const fitted = fitWindowBounds(bounds ?? window.state.bounds, workArea);
  if (!isDeepStrictEqual(fitted, window.state.bounds)) await window.setBounds(fitted);
}

/** Refits the window whenever the displays change and when it comes back from filling one, for as long as it lives. */
export function keepWindowOnDisplay(window: ShellWindow, screens: Screens): void {
  let { displays } = screens;
  let needsRefit = false;

  function refit(): void {
    const { closed, fullScreen, maximized, visible } = window.state;
    needsRefit = closed || fullScreen || maximized || !visible;
    if (!needsRefit) fitWindow(window, {}, screens).catch(() => {});
  }

  const stop = screens.on('changed', (now) => {
    // Every new window reports the displays again.
    if (!isDeepStrictEqual(now, displays)) refit();
    displays = now;
  });
  for (const change of ['maximized', 'full-screen'] as const) window.on(change, () => (needsRefit = true));
  for (const change of ['restored', 'shown'] as const) window.on(change, () => needsRefit && refit());
  window.on('closed', stop);
}
