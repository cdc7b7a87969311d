import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';

import { BUNDLE_FOLDER } from '#common/bundles.ts';
import type { BuildRecord } from './build-bundles.ts';

/**
 * Builds the bundles of the Node side unless they are what the sources say, and tells whether it did. Every start waits
 * for this, so it looks only at the files that the last build read.
 */
export async function ensureBundles(): Promise<boolean> {
  if (isCurrent(BUNDLE_FOLDER)) return false;
  const { buildApplicationBundles } = await import('./build-bundles.ts');
  await buildApplicationBundles();
  return true;
}

export function isCurrent(folder: string): boolean {
  try {
    const record: BuildRecord = JSON.parse(readFileSync(join(folder, 'build.json'), 'utf8'));
    // The time of the change: that of the content can be set back, and is by whatever copies or unpacks a file.
    return record.folder === folder && record.inputs.every((path) => statSync(path).ctimeMs < record.begunAt);
  } catch {
    // Never built, or a source has gone.
    return false;
  }
}
