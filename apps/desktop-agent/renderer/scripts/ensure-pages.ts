import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';

const RENDERER = fileURLToPath(new URL('..', import.meta.url));
const SHARED = fileURLToPath(new URL('../../../../shared', import.meta.url));
const BUILT = join(RENDERER, 'dist');

/** Builds the pages of a source checkout unless they are already what the sources say; not before it is `wanted`. */
export async function ensurePages(wanted?: Promise<unknown>): Promise<void> {
  if (await isCurrent()) return;
  await wanted;
  console.log('[Orvanta] Building the pages (once, and after they change)…');
  const { buildPages } = await import('./build-pages.ts');
  const { ORVAN_ASSET_VERSION: version }: EnvironmentVariables = process.env;
  await buildPages(BUILT, version || 'dev-local');
  // The builder's own process would otherwise stay for as long as the application runs.
  const { stop } = await import('esbuild');
  await stop();
}

async function isCurrent(): Promise<boolean> {
  const built = await stat(join(BUILT, 'index.html')).catch(() => null);
  if (!built) return false;
  const changes = await Promise.all([RENDERER, SHARED].map(newestChange));
  return Math.max(...changes) <= built.mtimeMs;
}

/** Folders count too: theirs is the only trace of a file that went. */
async function newestChange(folder: string): Promise<number> {
  const entries = await readdir(folder, { withFileTypes: true });
  const times = entries
    .filter(({ name }) => !name.startsWith('dist'))
    .map(async (entry) => {
      const path = join(folder, entry.name);
      return entry.isDirectory() ? newestChange(path) : (await stat(path)).mtimeMs;
    });
  const own = folder === RENDERER ? 0 : (await stat(folder)).mtimeMs;
  return Math.max(own, ...(await Promise.all(times)));
}
