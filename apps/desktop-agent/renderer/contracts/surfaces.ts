import type { OfAllAreas } from './areas.ts';

/** The named surfaces of the page and the ids of their controls, so that a mistyped id doesn't compile. */
export interface SurfaceControls extends OfAllAreas<'surfaces'> {}

export type SurfaceName = keyof SurfaceControls;
