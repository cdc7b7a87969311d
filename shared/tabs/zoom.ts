import type { ZoomAction } from './requests.ts';

const MIN_ZOOM = 0.5;
const MAX_ZOOM = 2;
const ZOOM_STEP = 0.1;

export function nextBrowserZoom(factor: number, action: ZoomAction): number {
  if (action !== 'in' && action !== 'out') return 1;
  const next = (factor || 1) + (action === 'in' ? ZOOM_STEP : -ZOOM_STEP);
  return Math.round(Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, next)) * 100) / 100;
}
