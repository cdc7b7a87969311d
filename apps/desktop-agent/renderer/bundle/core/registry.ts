import type { FeatureName, RendererFeatures } from '../../contracts/features.ts';
import type { LegacyGlobalName } from '../../contracts/legacy-globals.ts';
import type { RendererRegistry } from '../../contracts/registry.ts';
import { FEATURE_GLOBALS } from './feature-names.ts';
import { surfaceState } from './surface-state.ts';

const features = new Map<string, object>();

/**
 * Offers a feature to the page controller, for as long as the page lives. Scripts older than the registry
 * find it under its page global.
 */
export function registerFeature<Name extends FeatureName>(
  name: Name,
  api: RendererFeatures[Name],
  { legacyGlobal = FEATURE_GLOBALS[name] }: { readonly legacyGlobal?: LegacyGlobalName<Name> | null } = {},
): RendererFeatures[Name] {
  if (typeof name !== 'string' || !name) throw new TypeError('Renderer feature name is required.');
  if (typeof api !== 'object' || api === null) {
    throw new TypeError(`Renderer feature ${name} must expose a bridge object.`);
  }
  if (features.has(name)) throw new Error(`Renderer feature ${name} is already registered.`);
  features.set(name, Object.freeze(api));
  if (legacyGlobal && typeof window !== 'undefined') Reflect.set(window, legacyGlobal, api);
  return api;
}

export const registry: RendererRegistry = Object.freeze({
  getFeature: <Name extends FeatureName>(name: Name) =>
    (features.get(name) as RendererFeatures[Name] | undefined) ?? null,
  listFeatures: () => [...features.keys()],
  surfaceState,
});
