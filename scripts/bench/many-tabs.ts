/*
 * Measures what 30 tabs cost: a start with them saved, and memory and processor time with them
 * open, next to the processor time of an application left alone. The start is timed on
 * applications of its own through `timeApplication`, in a temporary folder whose session file is
 * rewritten between starts. The other measurements read the process group of the subject they are
 * given through `usageOf`, once for memory and twice around a pause for processor time. `openTabs`
 * also starts a plain engine, gives it the same addresses and sets the two side by side. Where
 * something needed is absent, the result is a sentence that says why.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { globSync } from 'node:fs';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';

import type { PageMethods } from '#shared/contracts/host.ts';
import { WITHOUT_DISPLAY } from '#shell/engine/launch.ts';
import { findBrowser } from '#shell/find-browser.mjs';
import { startTestSite } from '#shell/testing/test-site.ts';
import { runsWithoutDisplay } from '../../apps/desktop-agent/host/app/display.ts';
import { serveTodomvc, todomvc } from '../../tests/peers/todomvc.ts';
import { type Measurement, median, type Subject } from '../measurement.ts';
import { ONLY_ON_LINUX, usageOf } from './memory.ts';
import { timeApplication } from './window-painted.ts';

export const measurements: readonly Measurement[] = [
  { name: 'Start with 30 saved tabs', goal: 'at most 1.1 times the start with none', measure: startWithTabs },
  { name: 'Processor while nothing happens', goal: 'under 1 % of a core', measure: idleProcessor },
  {
    name: '30 open tabs at rest',
    goal: 'memory at most 1.15 times the engine alone; processor at most 1 % of a core more',
    measure: openTabs,
  },
];

const TABS = 30;
const RUNS = 7;
/** Until pages have loaded and their garbage has been collected. */
const SETTLE_MS = 20_000;
const IDLE_MS = 60_000;

type HostInPage = { readonly orvanBrowser: Required<PageMethods> };

/** The same page on 30 sites, as a person's tabs are on many. */
function onManySites(address: string): string[] {
  return Array.from({ length: TABS }, (_, index) => address.replace('127.0.0.1', `site-${index}.localhost`));
}

async function inTemporaryFolder<Result>(work: (folder: string) => Promise<Result>): Promise<Result> {
  const folder = await mkdtemp(join(tmpdir(), 'orvan-bench-tabs-'));
  // The folder goes whether the work succeeds or fails, and the result is held back until it is
  // gone. The retries are for files that an ending process still holds.
  return work(folder).finally(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
}

/** How long it takes until somebody can type on Home, with every tab listed. By turns, in one folder. */
async function startWithTabs(): Promise<string> {
  await using site = await startTestSite();
  const tabs = onManySites(site.origin).map((url) => ({ url }));
  const headless = runsWithoutDisplay();
  return await inTemporaryFolder(async (folder) => {
    // The time of this start is thrown away. It is there to make the application write a session
    // file, whose place is then looked up.
    await timeApplication(folder, headless);
    const [file] = globSync('runtime/**/browser-session.json', { cwd: folder });
    if (!file) return 'not measured: no session was saved';
    const timeWith = async (saved: readonly object[]) => {
      // Written before each start, so that what the application saved in the run before does not
      // count in this one.
      await writeFile(join(folder, file), JSON.stringify({ version: 5, tabs: saved }));
      return (await timeApplication(folder, headless)).home;
    };
    const [many, none]: [number[], number[]] = [[], []];
    // Taking turns spreads a change in the machine's load over both series.
    for (let run = 0; run < RUNS; run++) {
      many.push(await timeWith(tabs));
      none.push(await timeWith([]));
    }
    return `${median(many)} ms, with none ${median(none)} ms: ${(median(many) / median(none)).toFixed(2)} times`;
  });
}

/** Of all the application's processes. */
async function idleProcessor({ application }: Subject): Promise<string> {
  if (process.platform !== 'linux') return ONLY_ON_LINUX;
  await pause(SETTLE_MS);
  const [percent] = await processorOf(application.processGroup);
  return `${percent} %`;
}

/** In hundredths of a core, for each group of processes in the same minute. */
async function processorOf(...groups: (number | undefined)[]): Promise<string[]> {
  const measure = () => Promise.all(groups.map(usageOf));
  // Both readings list the groups in the same order, so an index stands for the same group in
  // `before` and `after`.
  const before = await measure();
  await pause(IDLE_MS);
  const after = await measure();
  // A group that goes from 4,000 to 4,300 ms in the 60,000 ms used 300 / 60,000 of a core, given
  // as 0.50.
  return after.map(({ cpuMs }, index) =>
    (((cpuMs - (before[index]?.cpuMs ?? 0)) / IDLE_MS) * 100).toFixed(2),
  );
}

/** The whole application against the whole engine, which is not idle either with so many pages. */
async function openTabs({ application, window }: Subject): Promise<string> {
  if (process.platform !== 'linux') return ONLY_ON_LINUX;
  if (!todomvc) return 'not measured: the to-do lists are not installed';
  await using site = await serveTodomvc();
  const urls = onManySites(site.url('emberjs'));

  // Side by side, so that the engine's own code is shared among equally many in both.
  return await withPlainEngine(async (engine) => {
    const measure = async () => {
      // The pause belongs to the reading, so the empty and the full state are both read after the
      // same rest.
      await pause(SETTLE_MS);
      return [
        (await usageOf(application.processGroup)).megabytes,
        (await usageOf(engine.group)).megabytes,
      ] as const;
    };
    // Has to come before the first tab: it is what the tabs' own part is counted from.
    const [oursEmpty, aloneEmpty] = await measure();
    for (const url of urls) {
      await window.evaluate((url) => (globalThis as unknown as HostInPage).orvanBrowser.create({ url }), url);
      await engine.open(url);
    }
    const [ours, alone] = await measure();
    // From 500 to 1,700 MB here and from 400 to 1,400 MB alone, the tabs' part is 1,200 / 1,000 =
    // 1.20, while the totals give 1.21.
    const added = ((ours - oursEmpty) / (alone - aloneEmpty)).toFixed(2);
    const [processor, processorAlone] = await processorOf(application.processGroup, engine.group);
    const memory = `${ours} MB, alone ${alone} MB: ${(ours / alone).toFixed(2)} times (the tabs' part ${added})`;
    return `${memory}; ${processor} %, alone ${processorAlone} %`;
  });
}

interface PlainEngine {
  readonly group: number | undefined;
  open(url: string): Promise<unknown>;
}

/** No automation library is attached to it, which would make its pages heavier. */
function withPlainEngine<Result>(work: (engine: PlainEngine) => Promise<Result>): Promise<Result> {
  return inTemporaryFolder(async (folder) => {
    const switches = [
      ...WITHOUT_DISPLAY.map(([name, value]) => `--${name}${value && `=${value}`}`),
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      '--no-first-run',
      '--disable-background-networking',
      '--remote-debugging-port=0',
      `--user-data-dir=${folder}`,
    ];
    // Detached, the engine leads a process group of its own, so its process id is also the id of
    // the group that `usageOf` looks for.
    const engine = spawn(findBrowser() ?? '', [...switches, 'about:blank'], {
      detached: true,
      stdio: 'ignore',
    });
    // Listened for from the beginning, since an exit before the `finally` would otherwise be
    // missed and the wait there would not end.
    const ended = once(engine, 'exit');
    async function open(url: string): Promise<unknown> {
      // With port 0 the engine picks a free port and writes it on the first line of this file.
      const [port] = (await readFile(join(folder, 'DevToolsActivePort'), 'utf8')).split('\n');
      // The answer comes once the tab exists, not once its page has loaded. The pause in `measure`
      // covers the loading.
      return (await fetch(`http://127.0.0.1:${port}/json/new?${url}`, { method: 'PUT' })).json();
    }
    try {
      return await work({ group: engine.pid, open });
    } finally {
      engine.kill();
      // The folder is removed right after this, and an engine still running would go on writing
      // into it.
      await ended;
    }
  });
}
