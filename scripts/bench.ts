// Measures what a person waits for, and prints it beside its goal. Another area adds a line to the table.
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { ensurePages } from '../apps/desktop-agent/renderer/scripts/ensure-pages.ts';
import { startApplication } from '../tests/fixture/application.ts';
import { bridgeCall } from './bench/bridge-call.ts';
import { bundleSize } from './bench/bundle-size.ts';
import type { Measurement } from './bench/measurement.ts';
import { memory } from './bench/memory.ts';
import { pageViews } from './bench/page-views.ts';
import { windowPainted } from './bench/window-painted.ts';

const measurements: readonly Measurement[] = [
  { name: 'Window painted, against the engine alone', goal: 'under 1.5 times', measure: windowPainted },
  { name: 'Bridge call there and back', goal: 'median under 2 ms', measure: bridgeCall },
  { name: 'Page view opened, message there and back', measure: pageViews },
  { name: 'Scripts and styles of the UI', measure: bundleSize },
  { name: 'Memory after the start', measure: memory },
];

await ensurePages();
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
