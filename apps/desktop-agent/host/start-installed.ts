// Opens the application from a package, where everything is built already.
import { enableCompileCache, setSourceMapsSupport } from 'node:module';

enableCompileCache();
setSourceMapsSupport(true);
// In this order: the browser engine takes longest.
await import('./begin.ts');
await import('./main.ts');
