// Opens the application from a source checkout.
import { enableCompileCache } from 'node:module';
import { ensurePages } from '../apps/desktop-agent/renderer/scripts/ensure-pages.ts';

enableCompileCache();
await ensurePages();
await import('../apps/desktop-agent/host/main.ts');
