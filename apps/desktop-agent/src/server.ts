import { enableCompileCache } from 'node:module';

// Only modules loaded after this come from the cache.
enableCompileCache();
const { startRuntime } = await import('./runtime/start-runtime.ts');

await startRuntime({ browserLauncher: null });
