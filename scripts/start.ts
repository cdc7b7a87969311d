// Opens the application from a source checkout.
import { enableCompileCache, setSourceMapsSupport } from 'node:module';
import { pathToFileURL } from 'node:url';

enableCompileCache();
process.env.ORVAN_SOURCE_DESKTOP ??= '1';
// The key is the host's alone, and the builder is a process of its own.
const { ORVAN_MODEL_KEY: modelKey } = process.env;
delete process.env.ORVAN_MODEL_KEY;

const { bundleOf } = await import('#common/bundles.ts');
const { ensureBundles } = await import('./bundles/ensure-bundles.ts');
// The builder's own process would otherwise stay for as long as the application runs.
if (await ensureBundles()) await (await import('esbuild')).stop();
setSourceMapsSupport(true);
if (modelKey) process.env.ORVAN_MODEL_KEY = modelKey;

// The browser engine takes longest, so it is on its way before anything else is looked at.
const begun = load('../apps/desktop-agent/host/begin.ts');
const { ensurePages } = await import('../apps/desktop-agent/renderer/scripts/ensure-pages.ts');
// Where the application runs already the process ends in there, and must not have begun to build its pages.
await Promise.all([begun, ensurePages(begun)]);
await load('../apps/desktop-agent/host/main.ts');

function load(entry: string): Promise<unknown> {
  return import(pathToFileURL(bundleOf(new URL(entry, import.meta.url))).href);
}
