// Opens the application from a source checkout.
import { enableCompileCache } from 'node:module';

enableCompileCache();
process.env.ORVAN_SOURCE_DESKTOP ??= '1';

// The browser engine takes longest, so it is on its way before anything else is looked at.
const begun = import('../apps/desktop-agent/host/begin.ts');
const { ensurePages } = await import('../apps/desktop-agent/renderer/scripts/ensure-pages.ts');
// Where the application runs already the process ends in there, and must not have begun to build.
await Promise.all([begun, ensurePages(begun)]);
await import('../apps/desktop-agent/host/main.ts');
