import { createInertApi } from '../../page/inert-api.ts';
import { FEATURE_NAMES } from './feature-names.ts';
import { registerFeature, registry } from './registry.ts';

// Last of all: what no area has registered gets its place, so that the page controller can compose.
const registered = new Set(registry.listFeatures());
for (const name of FEATURE_NAMES) {
  if (!registered.has(name)) registerFeature(name, createInertApi());
}
