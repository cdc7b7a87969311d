import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright-core';

import { findBrowser } from '../../apps/desktop-agent/shell/find-browser.mjs';
import { startApplication } from '../../tests/fixture/application.ts';
import { median } from './measurement.ts';

const RUNS = 5;

/** From the start of the process to the first frame, in turns, each with a folder it has used before. */
export async function windowPainted(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'orvan-bench-painted-'));
  const times = { application: [] as number[], engine: [] as number[] };
  try {
    for (let run = 0; run <= RUNS; run++) {
      const application = await timeApplication(join(folder, 'application'));
      const engine = await timeEngine(join(folder, 'engine'));
      // The first run only prepares the folders.
      if (run === 0) continue;
      times.application.push(application);
      times.engine.push(engine);
    }
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
  const [own, bare] = [median(times.application), median(times.engine)];
  return `${(own / bare).toFixed(2)} times (${Math.round(own)} ms, ${Math.round(bare)} ms)`;
}

async function timeApplication(userDataFolder: string): Promise<number> {
  const start = Date.now();
  const application = startApplication({ userDataFolder });
  try {
    return (await application.firstPaint()) - start;
  } finally {
    await application.quit();
  }
}

async function timeEngine(folder: string): Promise<number> {
  const start = Date.now();
  const context = await chromium.launchPersistentContext(folder, { executablePath: findBrowser() ?? '' });
  try {
    const page = context.pages()[0] ?? (await context.newPage());
    const painted = await page.evaluate(
      () =>
        new Promise<number>((resolve) => {
          requestAnimationFrame(() => requestAnimationFrame(() => resolve(Date.now())));
        }),
    );
    return painted - start;
  } finally {
    await context.close();
  }
}
