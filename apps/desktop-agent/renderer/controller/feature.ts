import type { FeatureName, RendererFeatures } from '../contracts/features.ts';

/** A feature of the bundle. One that is missing means a broken bundle. */
export function feature<Name extends FeatureName>(name: Name): RendererFeatures[Name] {
  const found = window.OrvanRenderer.getFeature(name);
  if (!found) throw new Error(`The page has no feature "${name}".`);
  return found;
}
