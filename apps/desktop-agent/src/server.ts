import { enableCompileCache } from 'node:module';
import { inspect } from 'node:util';

// One line for each entry: people read it on the terminal and search the log for it.
inspect.defaultOptions.breakLength = Number.POSITIVE_INFINITY;

// Only modules loaded after this come from the cache.
enableCompileCache();
const { startRuntime } = await import('./runtime/start-runtime.ts');
const { RUNTIME_AREAS } = await import('./areas.ts');

await startRuntime(RUNTIME_AREAS.browser.createLauncher);
