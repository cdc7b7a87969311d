/*
 * Compares the start of the packaged application with that of the browser engine alone. Both open
 * the same link on a local site, and the time of its request marks the end of a start; for the
 * application the first frame is timed too. The two take turns in each run and keep their own
 * folders from run to run. The application's medians are given as multiples of the engine's.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { runsWithoutDisplay } from '../../apps/desktop-agent/host/app/display.ts';
import { canHaveSandbox, WITHOUT_DISPLAY } from '../../apps/desktop-agent/shell/engine/launch.ts';
import { findBrowser } from '../../apps/desktop-agent/shell/find-browser.mjs';
import { startApplication } from '../../tests/fixture/application.ts';
import { type Measurement, median } from '../measurement.ts';
import { type BuiltPackage, buildPackage } from '../package/build-package.ts';

export const measurements: readonly Measurement[] = [
  { name: 'Installed: first frame, link, engine alone', measure: installedStart },
];

const RUNS = 5;

/** From the start of the process to the first frame, and until the site of a link from another program is asked. */
async function installedStart(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'orvan-bench-installed-'));
  const site = await startSite();
  // Both sides get the same choice, or the comparison would mix starts with and without a display.
  const headless = runsWithoutDisplay();
  const times = { painted: [] as number[], link: [] as number[], engine: [] as number[] };
  try {
    const installed = await buildPackage({ out: join(folder, 'package'), compression: 1 });
    // The first run only prepares the folders.
    for (let run = 0; run <= RUNS; run++) {
      const { painted, link } = await timeInstalled(installed, join(folder, 'Orvan'), { site, headless });
      const engine = await timeEngine(join(folder, 'engine'), { site, headless });
      // The loop runs six times, from 0 to 5, and five of them count.
      if (run === 0) continue;
      times.painted.push(painted);
      times.link.push(link);
      times.engine.push(engine);
    }
  } finally {
    site.close();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
  const engine = median(times.engine);
  // With medians of 900 ms here and 600 ms for the engine, this gives "1.50 times (900 ms)".
  const against = (values: readonly number[]) =>
    `${(median(values) / engine).toFixed(2)} times (${median(values)} ms)`;
  return `${against(times.painted)}, ${against(times.link)}, ${engine} ms`;
}

interface Start {
  readonly site: Awaited<ReturnType<typeof startSite>>;
  readonly headless: boolean;
}

async function startSite() {
  // Holds whoever waits for the next visit. Until someone does, a request for the link is answered
  // and otherwise ignored.
  let asked = (_time: number) => {};
  const server = createServer((request, response) => {
    // Other requests, such as one for an icon, get the same page but don't end the wait.
    if (request.url === '/link') asked(Date.now());
    response.setHeader('content-type', 'text/html').end('<title>Link</title>');
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    link: `http://127.0.0.1:${(server.address() as AddressInfo).port}/link`,
    // Call it before the process is started, so that no visit can come unheard. A second call
    // replaces the first, whose promise would then stay open; so only one start can be timed at a
    // time.
    nextVisit: () =>
      new Promise<number>((resolve) => {
        asked = resolve;
      }),
    close() {
      // `close` alone only stops new connections; those that a browser keeps open would hold the
      // server.
      server.close().closeAllConnections();
    },
  };
}

async function timeInstalled(installed: BuiltPackage, userDataFolder: string, { site, headless }: Start) {
  // Waits for the visit from before the clock starts; the first frame and the visit may then come
  // in either order.
  const visit = site.nextVisit();
  const start = Date.now();
  const env = { ORVAN_HEADLESS: headless ? '1' : '' };
  const application = startApplication({ userDataFolder, installed, env, args: [site.link] });
  try {
    return { painted: (await application.firstPaint()) - start, link: (await visit) - start };
  } finally {
    // The next run uses the same folder, so this one has to leave it first.
    await application.quit();
  }
}

async function timeEngine(folder: string, { site, headless }: Start): Promise<number> {
  // The engine gets a folder of its own, which spares it the application's profile, and the
  // sandbox is switched off only where it can't be had.
  const switches = [
    `--user-data-dir=${folder}`,
    '--no-first-run',
    ...(canHaveSandbox() ? [] : ['--no-sandbox']),
    ...(headless ? WITHOUT_DISPLAY.map(([name, value]) => `--${name}=${value}`) : []),
  ];
  const visit = site.nextVisit();
  const start = Date.now();
  const engine = spawn(findBrowser() ?? '', [...switches, site.link], { stdio: 'ignore' });
  try {
    return (await visit) - start;
  } finally {
    engine.kill();
    // `kill` only sends the signal. The exit is awaited because the next run, or the final
    // removal, needs the folder.
    await once(engine, 'exit');
  }
}
