// Where the bundles of the Node side lie. Inside them `import.meta.url`, `dirname` and `filename` still tell of the
// source file, so what lies beside a module is read the same way with and without a bundle.
import { join, relative } from 'node:path';
import { fileURLToPath } from 'node:url';

/** Set by the bundler; not there when the sources run as they are. */
declare const IS_BUNDLED: true | undefined;

const ROOT = join(import.meta.dirname, '../../..');
export const BUNDLE_FOLDER = join(ROOT, 'dist/node');

/** The bundle that is built from an entry's source file. */
export function bundleOf(source: string | URL): string {
  const path = relative(ROOT, source instanceof URL ? fileURLToPath(source) : source);
  return join(BUNDLE_FOLDER, path.replace(/[\\/]/g, '.').replace(/\.ts$/, '.js'));
}

/**
 * The file to start a thread or process from: the entry's bundle where this code runs from one, else its source. Every
 * `*.worker.ts` is an entry:
 *
 *     new Worker(runnable(new URL('./read-pdf.worker.ts', import.meta.url)))
 */
export function runnable(source: string | URL): string {
  if (typeof IS_BUNDLED !== 'undefined') return bundleOf(source);
  return source instanceof URL ? fileURLToPath(source) : source;
}
