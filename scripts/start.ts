// Opens the application from a source checkout.
import { enableCompileCache } from 'node:module';

enableCompileCache();
process.env.ORVAN_SOURCE_DESKTOP ??= '1';

const { ensurePages } = await import('../apps/desktop-agent/renderer/scripts/ensure-pages.ts');
await ensurePages();
await import('../apps/desktop-agent/host/main.ts');
