/*
 * Turns the id of a service into a name to show. The policy's labels come first, then the built-in
 * names, then words made from the id itself. The policy is read at each call, so a label can
 * change once a policy is applied or runs out.
 */
import { BRAND_NAME } from '#shared/brand-config.ts';
import { textOf } from '#shared/checks.ts';
import type { ProductPolicy } from './product-policy.ts';
import { activeIntegrationDefinitions } from './provider-config.ts';

/** The name of a connected service as the user knows it. */
export type LabelForService = (service: unknown) => string;

const BUILT_IN = new Map([
  ['browser', 'Browser session'],
  ['calendar', 'Calendar'],
  ['music', 'Music'],
  ['orvan_broker', `${BRAND_NAME} AI`],
]);

export function createServiceLabels({
  getDesktopProductPolicy,
}: Pick<ProductPolicy, 'getDesktopProductPolicy'>): LabelForService {
  return (service) => {
    const id = textOf(service);
    const policy = getDesktopProductPolicy();
    // Integration definitions win over connected providers with the same id. A definition with no
    // domain inside its adapter's limits is not active, so its label is passed over.
    const named =
      activeIntegrationDefinitions(policy).find(({ provider }) => provider === id) ??
      policy?.providers?.connectedProviders.find((provider) => provider.id === id);
    return named?.label ?? BUILT_IN.get(id) ?? titleize(id);
  };
}

function titleize(id: string): string {
  // Separators at either end leave empty pieces, which the filter drops: `_my_shop` becomes `My
  // Shop`. An id without words ends as `Integration`.
  const words = id.split(/[_\-\s]+/).filter(Boolean);
  return words.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join(' ') || 'Integration';
}
