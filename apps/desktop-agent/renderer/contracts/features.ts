import type { OfAllAreas } from './areas.ts';

/** Every feature that the component bundle offers, by name. Components and page controller meet here. */
export interface RendererFeatures extends OfAllAreas<'features'> {}

export type FeatureName = keyof RendererFeatures;
