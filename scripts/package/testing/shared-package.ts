import { readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { takeTurn } from '../../testing/browser-turns.ts';
import { type BuiltPackage, buildPackage } from '../build-package.ts';

let shared: Promise<BuiltPackage> | undefined;

/** The package of this test run, for tests in the real engine. The first of them builds it; none changes it. */
export function sharedPackage(): Promise<BuiltPackage> {
  shared ??= findOrBuild(join(tmpdir(), 'package'));
  return shared;
}

async function findOrBuild(out: string): Promise<BuiltPackage> {
  const record = `${out}.json`;
  const endTurn = await takeTurn({ folder: `${out}.turns`, slots: 1 });
  try {
    const built = await readFile(record, 'utf8').catch(() => undefined);
    if (built) return JSON.parse(built);
    const made = await buildPackage({ out, compression: 1 });
    await writeFile(record, JSON.stringify(made));
    return made;
  } finally {
    endTurn();
  }
}
