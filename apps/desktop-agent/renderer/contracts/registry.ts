import type { FeatureName, RendererFeatures } from './features.ts';
import type { SurfaceState } from './surface-state.ts';

/** The page global in which the page controller finds the components. */
export interface RendererRegistry {
  getFeature<Name extends FeatureName>(name: Name): RendererFeatures[Name] | null;
  listFeatures(): string[];
  readonly surfaceState: SurfaceState;
}
