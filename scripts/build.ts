// Builds the bundles of the Node side and the UI pages.
import { buildApplicationBundles } from './bundles/build-bundles.ts';

await Promise.all([buildApplicationBundles(), import('../apps/desktop-agent/renderer/scripts/build.ts')]);
