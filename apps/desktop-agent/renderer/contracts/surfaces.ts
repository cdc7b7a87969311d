import type { OfAllAreas } from './areas.ts';

/**
 * The named surfaces of the page and the ids of their controls. A surface whose area has not listed its
 * controls yet takes any id; list them when you build it, so that a mistyped id no longer compiles.
 */
export interface SurfaceControls extends OfAllAreas<'surfaces'> {}

export type SurfaceName = keyof SurfaceControls;
