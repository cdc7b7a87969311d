/*
 * Times what a person waits for with tabs, namely a new tab, a switch and the loading of a page.
 * The first two run in the UI's page and call its host methods there, so the trip from this
 * process is not counted. The loads go through `compareLoads`, which shows a timed copy of a page
 * in a tab and another in a plain engine. Those pages report their own load time to `serveTimed`
 * and wait for the answer before they load again, which lets the benchmark decide whose turn it
 * is. Tabs, servers and engines are disposable and close when their measurement ends, also after
 * an error.
 */
import { spawn } from 'node:child_process';
import { EventEmitter, on, once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';

import type { PageMethods } from '#shared/contracts/host.ts';
import { findBrowser } from '#shell/find-browser.mjs';
import { startTestSite } from '#shell/testing/test-site.ts';
import { serveTodomvc, todomvc } from '../../tests/peers/todomvc.ts';
import { type Measurement, median, type Subject } from '../measurement.ts';

export const measurements: readonly Measurement[] = [
  { name: 'New tab ready for typing', goal: 'under 100 ms', measure: newTab },
  { name: 'Switch of tabs', goal: 'under 50 ms', measure: switchTabs },
  { name: 'Page of 100 requests loaded', goal: 'at most 1.25 times the engine alone', measure: manyRequests },
  { name: 'The same with trackers blocked', goal: 'at most 1.25 times', measure: manyJudgedRequests },
  { name: 'Script-heavy page loaded', goal: 'at most 1.1 times the engine alone', measure: muchScript },
];

const ROUNDS = 15;
const LOADS = 31;
const BOUNDS = { x: 0, y: 100, width: 1000, height: 600 };
/** A person opens the next tab no sooner, and the spare view is back by then. */
const BETWEEN_NEW_TABS_MS = 1_000;

type HostInPage = { readonly orvanBrowser: Required<PageMethods> };

/** From the UI's request until the tab is saved, presented and the UI has the keyboard. */
async function newTab({ window }: Subject): Promise<string> {
  const times: number[] = [];
  for (let round = 0; round < 9; round++) {
    await pause(BETWEEN_NEW_TABS_MS);
    times.push(
      await window.evaluate(async (bounds) => {
        const host = (globalThis as unknown as HostInPage).orvanBrowser;
        const start = performance.now();
        const { id } = await host.create({ addressEntry: true, bounds });
        await host.focusShell();
        const time = performance.now() - start;
        // Closed after the time is taken, so that closing does not count and the next round finds
        // the same number of tabs.
        await host.closePage(id);
        return time;
      }, BOUNDS),
    );
  }
  return `${median(times).toFixed(0)} ms`;
}

/** Tells in its title when it painted first after a pause. */
const PAINTER = `<!doctype html><title>0</title><script>
let last = Date.now();
(function frame() {
  if (Date.now() - last > 250) document.title = Date.now();
  last = Date.now();
  requestAnimationFrame(frame);
})();
</script>`;

/** From the UI's request until the page that was hidden paints again. */
async function switchTabs(subject: Subject): Promise<string> {
  await using site = await startTestSite({ '/one': PAINTER, '/other': PAINTER });
  await using one = await openTab(subject, `${site.origin}/one`);
  await using other = await openTab(subject, `${site.origin}/other`);
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    // Even rounds ask for `one` and odd rounds for `other`, so each switch goes to the page that
    // the round before left hidden.
    times.push(await subject.window.evaluate(timeSwitch, (round % 2 ? other : one).id, BOUNDS));
  }
  return `${median(times).toFixed(0)} ms`;
}

/** Runs in the UI's page. */
async function timeSwitch(id: string, bounds: typeof BOUNDS): Promise<number> {
  const host = (globalThis as unknown as HostInPage).orvanBrowser;
  const rest = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  // Not a number while the page is missing from the list or has a title that is no number yet.
  const paintedAt = async () => Number((await host.listPages()).pages.find((page) => page.id === id)?.title);
  while (Number.isNaN(await paintedAt())) await rest(100);
  // A hidden page gets no frames. The rest must be longer than the 250 ms in `PAINTER`, or the
  // page would not take the gap for a pause and would leave its title as it was.
  await rest(600);

  // The time of day, because it is compared with a title set in another page, and
  // `performance.now()` counts from a different moment in each page.
  const start = Date.now();
  const { token } = await host.beginSurfacePresentation({ tabId: id });
  await host.commitSurfacePresentation({ token, pageId: id, bounds });
  while (Date.now() - start < 5_000) {
    // Looking this seldom does not blur the result, which comes from the title: with a start at
    // 10,000 and a title of 10,032, it is 32 ms even if seen at 10,100.
    await rest(100);
    const painted = await paintedAt();
    // A title from an earlier switch is below `start`, and a missing one compares as false, so
    // both keep the loop waiting.
    if (painted >= start) return painted - start;
  }
  throw new Error('The page did not paint again.');
}

async function manyRequests(subject: Subject): Promise<string> {
  // The differing queries make these 100 requests instead of one shared picture.
  const pictures = Array.from({ length: 100 }, (_, index) => `<img src="/dot.svg?${index}">`);
  await using site = await startTestSite({
    '/gallery': `<!doctype html><title>Gallery</title>${pictures.join('')}`,
    '/dot.svg': (_, response) => {
      // `no-store` survives the copying in `serveTimed`, so the engine asks for the pictures again
      // at each load.
      response.writeHead(200, { 'content-type': 'image/svg+xml', 'cache-control': 'no-store' });
      response.end('<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"><circle r="4"/></svg>');
    },
  });
  return await compareLoads(subject, `${site.origin}/gallery`);
}

async function manyJudgedRequests(subject: Subject): Promise<string> {
  const setBlocking = (enabled: boolean) =>
    subject.window.evaluate(
      (enabled) => (globalThis as unknown as HostInPage).orvanBrowser.updateCookieControls({ enabled }),
      enabled,
    );
  await setBlocking(true);
  try {
    return await manyRequests(subject);
  } finally {
    await setBlocking(false);
  }
}

async function muchScript(subject: Subject): Promise<string> {
  if (!todomvc) return 'not measured: the to-do lists are not installed';
  await using site = await serveTodomvc();
  return await compareLoads(subject, site.url('emberjs'));
}

/** Loads the page in a tab and in the plain engine by turns. Nothing automates either: that would slow both down. */
async function compareLoads(subject: Subject, url: string): Promise<string> {
  // One server for each side, so that a report and its waiting answer cannot be taken for the
  // other's.
  await using inTab = await serveTimed(url);
  await using inEngine = await serveTimed(url);
  await using _tab = await openTab(subject, inTab.url);
  await using _engine = await openPlainEngine(inEngine.url);
  const [ours, alone]: [number[], number[]] = [[], []];
  // While one side loads, the other is held at its unanswered report, so the two do not compete
  // for the processor.
  for (let round = 0; round < LOADS; round++) {
    ours.push(await inTab.loadAgain());
    alone.push(await inEngine.loadAgain());
  }
  const times = (median(ours) / median(alone)).toFixed(2);
  return `${times} times (${median(ours).toFixed(0)} ms, ${median(alone).toFixed(0)} ms)`;
}

/** Reports how long the page took to load, and loads it again when the report is answered. */
const TIMER = `<script>addEventListener('load', () => setTimeout(async () => {
  await fetch('/timed?' + performance.getEntriesByType('navigation')[0].loadEventStart);
  location.search = Math.random();
}))</script>`;

/** Serves a copy of a site, from memory, whose page has the timer in it. */
async function serveTimed(address: string) {
  const { origin, pathname } = new URL(address);
  const copies = new Map<string, { readonly headers: Record<string, string>; readonly body: Buffer }>();
  const timer = new EventEmitter();
  // This iterator keeps reports that arrive before anyone asks for them.
  const reports = on(timer, 'report');
  const server = createServer(async (request, response) => {
    const url = new URL(request.url ?? '/', origin);
    // `/timed?412.5` reports 412.5. The response is passed on unanswered, and that is what holds
    // the page.
    if (url.pathname === '/timed') return timer.emit('report', Number(url.search.slice(1)), response);
    const copy = copies.get(url.pathname) ?? (await copyOf(url));
    // Kept by path without the query, so a reload with a new random query gets the same copy, as
    // do the 100 pictures.
    copies.set(url.pathname, copy);
    return response.writeHead(200, copy.headers).end(copy.body);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');

  async function copyOf(url: URL) {
    const reply = await fetch(url);
    const added = Buffer.from(url.pathname === pathname ? TIMER : '');
    // The length and encoding of the original are dropped, since `fetch` has already unpacked the
    // body and the timer makes it longer.
    const headers = [...reply.headers].filter(([name]) =>
      /^(content-type|content-security-policy|cache-control)$/.test(name),
    );
    return {
      headers: Object.fromEntries(headers),
      body: Buffer.concat([Buffer.from(await reply.arrayBuffer()), added]),
    };
  }

  const nextReport = async (): Promise<[number, ServerResponse]> => (await reports.next()).value as never;
  // Waits for the load that opening the page causes. Its time is not used, but its response starts
  // the first counted load.
  let last = nextReport();
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}${pathname}`,
    async loadAgain() {
      const [, waiting] = await last;
      await pause(100);
      waiting.end();
      // Stored before it is awaited: the next call needs the response that comes with this report.
      last = nextReport();
      return (await last)[0];
    },
    // The last report stays unanswered, so its connection has to be cut for the server to close.
    [Symbol.asyncDispose]: async () => server.close().closeAllConnections(),
  };
}

async function openPlainEngine(url: string): Promise<AsyncDisposable> {
  const folder = await mkdtemp(join(tmpdir(), 'orvan-bench-engine-'));
  const switches = [
    '--headless=new',
    '--no-first-run',
    '--disable-background-networking',
    `--user-data-dir=${folder}`,
  ];
  if (process.getuid?.() === 0) switches.push('--no-sandbox');
  const engine = spawn(findBrowser() ?? '', [...switches, url], { stdio: 'ignore' });
  const ended = once(engine, 'exit');
  return {
    async [Symbol.asyncDispose]() {
      engine.kill();
      // The profile folder can go once the engine has stopped writing to it.
      await ended;
      await rm(folder, { recursive: true, force: true, maxRetries: 10 });
    },
  };
}

async function openTab({ window }: Subject, url: string) {
  const { id } = await window.evaluate(
    (url, bounds) => (globalThis as unknown as HostInPage).orvanBrowser.create({ url, bounds }),
    url,
    BOUNDS,
  );
  return {
    id,
    async [Symbol.asyncDispose]() {
      await window.evaluate((id) => (globalThis as unknown as HostInPage).orvanBrowser.closePage(id), id);
    },
  };
}
