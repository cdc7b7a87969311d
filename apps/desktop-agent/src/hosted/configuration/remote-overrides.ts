import { textOf } from '#shared/checks.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { ProductPolicy } from '../policy/product-policy.ts';
import { type ProviderRecipe, validateProviderRecipes } from './provider-recipes.ts';
import type { RemoteConfigBundle } from './remote-bundle.ts';

/** What the service has set beside the signed policy. */
export interface RemoteOverrides {
  /** For the Home suggestions, which check them. */
  readonly defaultActions: readonly unknown[];
  /** Switched off for this build. */
  readonly disabledActions: readonly string[];
  readonly providerRecipes: readonly ProviderRecipe[];
}

export interface AppliedConfiguration {
  overrides(): RemoteOverrides;
  /** Whether everything in it is signed with the present key and still valid. */
  accepts(bundle: RemoteConfigBundle): boolean;
  /** Replaces the policy and the overrides together. A bundle with anything wrong in it changes nothing. */
  apply(bundle: RemoteConfigBundle): void;
  clear(): void;
}

const NONE: RemoteOverrides = Object.freeze({ defaultActions: [], disabledActions: [], providerRecipes: [] });

export function createAppliedConfiguration(
  env: EnvironmentVariables,
  runtimeVersion: string,
  { applyDesktopProductPolicy, verifyDesktopProductPolicy }: ProductPolicy,
): AppliedConfiguration {
  let overrides = NONE;

  const readRecipes = ({ manifest }: RemoteConfigBundle) =>
    validateProviderRecipes(
      manifest.providerRecipes,
      env.ORVAN_CONFIG_SIGNING_PUBLIC_KEY ?? '',
      runtimeVersion,
    );

  return Object.freeze({
    overrides: () => overrides,
    accepts(bundle) {
      try {
        readRecipes(bundle);
        if (bundle.manifest.productPolicy) verifyDesktopProductPolicy(bundle.manifest.productPolicy);
        return true;
      } catch {
        return false;
      }
    },
    apply(bundle) {
      const { manifest } = bundle;
      const providerRecipes = readRecipes(bundle);
      applyDesktopProductPolicy(manifest.productPolicy);
      overrides = Object.freeze({
        defaultActions: manifest.defaultActions,
        disabledActions: manifest.disabledCapabilities.map((action) => textOf(action).trim()).filter(Boolean),
        providerRecipes,
      });
    },
    clear() {
      applyDesktopProductPolicy(null);
      overrides = NONE;
    },
  } satisfies AppliedConfiguration);
}
