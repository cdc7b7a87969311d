// Opens the application from a source checkout.
import { enableCompileCache } from 'node:module';

enableCompileCache();
await import('../apps/desktop-agent/host/main.ts');
