/*
 * Compares how soon the application and the plain engine show a first frame, and notes when Home
 * can be typed in. `windowPainted` starts the two in turn, each in its own folder, and reports
 * medians. Times are taken with `Date.now()`, as a start noted in this process is subtracted from
 * a moment noted inside a page.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright-core';

import { runsWithoutDisplay } from '../../apps/desktop-agent/host/app/display.ts';
import { findBrowser } from '../../apps/desktop-agent/shell/find-browser.mjs';
import { startApplication } from '../../tests/fixture/application.ts';
import { type Measurement, median } from '../measurement.ts';

export const measurements: readonly Measurement[] = [
  { name: 'Window painted, against the engine alone', goal: 'under 1.3 times', measure: windowPainted },
];

const RUNS = 5;

/**
 * From the start of the process to the first frame, in turns, each with a folder it has used before. Where there is a
 * display both show their window on it, as they do for people.
 */
async function windowPainted(): Promise<string> {
  const headless = runsWithoutDisplay();
  const folder = await mkdtemp(join(tmpdir(), 'orvan-bench-painted-'));
  const times = { painted: [] as number[], home: [] as number[], engine: [] as number[] };
  try {
    // Counts from 0 to `RUNS` inclusive: six runs, of which five are kept.
    for (let run = 0; run <= RUNS; run++) {
      const { painted, home } = await timeApplication(join(folder, 'application'), headless);
      const engine = await timeEngine(join(folder, 'engine'), headless);
      // The first run only prepares the folders.
      if (run === 0) continue;
      times.painted.push(painted);
      times.home.push(home);
      times.engine.push(engine);
    }
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
  const [painted, home, engine] = [times.painted, times.home, times.engine].map(median) as [
    number,
    number,
    number,
  ];
  // Medians of 390 ms and 300 ms give 1.30 times.
  return `${(painted / engine).toFixed(2)} times (${painted} ms, ${engine} ms), Home after ${home} ms`;
}

export async function timeApplication(userDataFolder: string, headless: boolean) {
  // Taken before the process is started, so that its launch counts in both results.
  const start = Date.now();
  const application = startApplication({ userDataFolder, env: { ORVAN_HEADLESS: headless ? '1' : '' } });
  try {
    const painted = (await application.firstPaint()) - start;
    const window = await application.firstWindow();
    return { painted, home: (await window.evaluate(homeReady)) - start };
  } finally {
    // Waited for, because the next start may use the same folder.
    await application.quit();
  }
}

/** Runs in the page: when somebody can type there. */
function homeReady(): Promise<number> {
  return new Promise((resolve) => {
    const look = () => {
      // `inert` keeps input out, so the page is ready once `main.app` is there without it. Looking
      // every 5 ms makes the result late by about that much at most.
      if (document.querySelector('main.app:not([inert])')) resolve(Date.now());
      else setTimeout(look, 5);
    };
    look();
  });
}

async function timeEngine(folder: string, headless: boolean): Promise<number> {
  const start = Date.now();
  const context = await chromium.launchPersistentContext(folder, {
    executablePath: findBrowser() ?? '',
    headless,
  });
  try {
    // A persistent context usually opens with a page, and using it avoids timing a second one.
    const page = context.pages()[0] ?? (await context.newPage());
    const painted = await page.evaluate(
      () =>
        new Promise<number>((resolve) => {
          // The first callback runs before a frame is drawn, the second when the next one is due,
          // so by then a frame has gone through.
          requestAnimationFrame(() => requestAnimationFrame(() => resolve(Date.now())));
        }),
    );
    return painted - start;
  } finally {
    await context.close();
  }
}
