import type { OfAllAreas } from './areas.ts';

/**
 * The surfaces, parts of the page whose controls other code reads and changes by id, and the ids, so that a mistyped one
 * doesn't compile. The browser surface, where websites are shown, is none of them.
 */
export interface SurfaceControls extends OfAllAreas<'surfaces'> {}

export type SurfaceName = keyof SurfaceControls;
