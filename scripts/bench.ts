// Measures what a person waits for, and prints it beside its goal. An area adds a file to `bench/` that exports
// `measurements`; `npm run bench -- NAME` takes only the files whose path contains NAME.
import { globSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

import { ensurePages } from '../apps/desktop-agent/renderer/scripts/ensure-pages.ts';
import { startApplication } from '../tests/fixture/application.ts';
import type { Measurement } from './measurement.ts';

const FOLDER = join(import.meta.dirname, 'bench');
const names = process.argv.slice(2);

await ensurePages();
for (const file of globSync('**/*.ts', { cwd: FOLDER }).sort()) {
  if (names.length > 0 && !names.some((name) => file.includes(name))) continue;
  const { measurements } = await import(pathToFileURL(join(FOLDER, file)).href);
  if (measurements) await report(measurements);
}

/** In an application of their own, so that what one area leaves open weighs on no other's figures. */
async function report(measurements: readonly Measurement[]): Promise<void> {
  const userDataFolder = await mkdtemp(join(tmpdir(), 'orvan-bench-'));
  const application = startApplication({ userDataFolder });
  try {
    const window = await application.firstWindow();
    for (const { name, goal = '', measure } of measurements) {
      console.log(`${name.padEnd(44)}${(await measure({ application, window })).padEnd(62)}${goal}`);
    }
  } finally {
    await application.kill();
    await rm(userDataFolder, { recursive: true, force: true, maxRetries: 5 });
  }
}
