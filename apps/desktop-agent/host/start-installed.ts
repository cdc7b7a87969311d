// Opens the application from a package, where everything is built already.
import { enableCompileCache, setSourceMapsSupport } from 'node:module';
import { homedir } from 'node:os';
import { join } from 'node:path';

// The usual place is open to everybody on the machine, and what lies there is run. The children follow.
process.env.NODE_COMPILE_CACHE ??= join(
  process.env.XDG_CACHE_HOME || join(homedir(), '.cache'),
  'Orvan/modules',
);
enableCompileCache();
setSourceMapsSupport(true);
// In this order: the browser engine takes longest.
await import('./begin.ts');
await import('./main.ts');
