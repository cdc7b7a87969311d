import type { Bounds, Size } from '#shell/types/index.ts';

const LARGEST_FIRST_WINDOW: Size = { width: 1500, height: 960 };
const FULL_WINDOW_MIN_SIZE: Size = { width: 1080, height: 720 };
const MARGIN = 32;

export interface MainWindowGeometry {
  readonly bounds: Bounds;
  readonly minSize: Size;
}

/** Centred, with a little of the desktop around it even on a small screen. */
export function mainWindowGeometry(workArea: Bounds): MainWindowGeometry {
  const width = Math.min(LARGEST_FIRST_WINDOW.width, Math.max(1, workArea.width - MARGIN));
  const height = Math.min(LARGEST_FIRST_WINDOW.height, Math.max(1, workArea.height - MARGIN));
  return {
    bounds: {
      x: Math.round(workArea.x + (workArea.width - width) / 2),
      y: Math.round(workArea.y + (workArea.height - height) / 2),
      width,
      height,
    },
    minSize: {
      width: Math.min(FULL_WINDOW_MIN_SIZE.width, width),
      height: Math.min(FULL_WINDOW_MIN_SIZE.height, height),
    },
  };
}
