import { RENAMED_GLOBALS } from '../../contracts/feature-globals.ts';
import type { FeatureName, RendererFeatures } from '../../contracts/features.ts';
import type { RendererRegistry } from '../../contracts/registry.ts';
import { surfaceState } from './surface-state.ts';

/** For each name, the function that gives the feature and makes it the first time. */
const features = new Map<string, () => object>();

/**
 * Offers a feature for as long as the page lives, and makes it when it is first asked for, by its name or its page
 * global.
 */
export function offerFeature(name: FeatureName, make: () => object): void {
  if (typeof name !== 'string' || !name) throw new TypeError('Renderer feature name is required.');
  if (features.has(name)) throw new Error(`Renderer feature ${name} is already registered.`);
  let api: object | undefined;
  const get = () => {
    api ??= frozenApi(name, make());
    return api;
  };
  features.set(name, get);
  if (typeof window !== 'undefined')
    Object.defineProperty(window, globalName(name), { get, configurable: true });
}

function globalName(name: FeatureName): string {
  const renamed: { readonly [Name in FeatureName]?: string } = RENAMED_GLOBALS;
  return renamed[name] ?? `Orvan${name.charAt(0).toUpperCase()}${name.slice(1)}`;
}

/** Offers a feature that is already made. */
export function registerFeature<Name extends FeatureName>(
  name: Name,
  api: RendererFeatures[Name],
): RendererFeatures[Name] {
  const frozen = frozenApi(name, api);
  offerFeature(name, () => frozen);
  return api;
}

function frozenApi(name: string, api: unknown): object {
  if (typeof api !== 'object' || api === null) {
    throw new TypeError(`Renderer feature ${name} must expose a bridge object.`);
  }
  return Object.freeze(api);
}

export const registry: RendererRegistry = Object.freeze({
  getFeature: <Name extends FeatureName>(name: Name) =>
    (features.get(name)?.() as RendererFeatures[Name] | undefined) ?? null,
  listFeatures: () => [...features.keys()],
  surfaceState,
});

/** A feature of any area; all are there once the bundle has started. */
export function feature<Name extends FeatureName>(name: Name): RendererFeatures[Name] {
  const found = registry.getFeature(name);
  if (!found) throw new Error(`The page has no feature "${name}".`);
  return found;
}
