import type { PageGlobals } from '../contracts/page-globals.ts';

/** Makes a script's operations a read-only global, where every later script finds them. */
export function publish<Name extends keyof PageGlobals>(name: Name, api: PageGlobals[Name]): void {
  Object.defineProperty(window, name, { value: Object.freeze(api), enumerable: true, configurable: true });
}
