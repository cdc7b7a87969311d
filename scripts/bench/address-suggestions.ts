/*
 * Measures how long the address bar takes to show new suggestions after a letter, with a long
 * made-up history in a fresh profile. The history file is written once the application has
 * started, a first search loads it, and only then does a function in the page type and time each
 * letter. The figures come back to Node as a median and a maximum.
 */
import { globSync } from 'node:fs';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { startApplication } from '../../tests/fixture/application.ts';
import { type Measurement, median } from '../measurement.ts';

export const measurements: readonly Measurement[] = [
  {
    name: 'Address suggestions over 3,000 visits',
    goal: 'within a frame (16.7 ms) of a key',
    measure: suggestions,
  },
];

const TOPICS = ['Night trains', 'Sourdough', 'Tide tables', 'Quarterly planning', 'Weather'];
const TYPED = ['night trains', 'site-12.example', 'planning 29', 'page/1', 'sourdough'];

async function suggestions(): Promise<string> {
  const userDataFolder = await mkdtemp(join(tmpdir(), 'orvan-bench-address-'));
  const application = startApplication({ userDataFolder });
  try {
    const page = await (await application.firstWindow()).page();
    await page.locator('main.app:not([inert])').waitFor();
    // The history is read when it is first searched.
    const [data = ''] = globSync('runtime/profiles/*/data', { cwd: userDataFolder });
    await writeFile(
      join(userDataFolder, data, 'navigation-history.json'),
      JSON.stringify({ version: 1, entries: visits() }),
    );
    // This search loads the history. Waiting for one of its titles proves that the made-up visits
    // are in use, and keeps the loading out of the figures.
    await page.locator('#browser-address').fill('tide');
    await page
      .getByRole('option', { name: /Tide tables/ })
      .first()
      .waitFor();

    const times = await page.evaluate(timeKeys, TYPED);
    return `median ${median(times).toFixed(1)} ms, slowest ${Math.max(...times).toFixed(1)} ms`;
  } finally {
    // The application goes first, since it still works in the folder that is removed next.
    await application.kill();
    await rm(userDataFolder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/**
 * Entry 12, for example, is `site-12.example/page/12`, titled "Tide tables 12", visited 6 times
 * and last seen two hours ago. The 300 sites get ten pages each.
 */
function visits(): object[] {
  return Array.from({ length: 3_000 }, (_, index) => ({
    url: `https://site-${index % 300}.example/page/${index}`,
    title: `${TOPICS[index % TOPICS.length]} ${index}`,
    visitCount: 1 + (index % 7),
    lastVisitedAt: new Date(Date.now() - index * 600_000).toISOString(),
  }));
}

/** Runs in the page: from each letter until the list has changed and is laid out. */
async function timeKeys(texts: readonly string[]): Promise<number[]> {
  const box = document.getElementById('browser-address') as HTMLInputElement;
  const list = document.getElementById('browser-address-suggestions') as HTMLElement;
  const times: number[] = [];
  // Each text becomes its beginnings: `page/1` is typed as `p`, `pa`, `pag`, `page`, `page/` and
  // `page/1`.
  for (const typed of texts.flatMap((text) => [...text].map((_, index) => text.slice(0, index + 1)))) {
    // The wait below ends only when the list changes, so a text that leaves it as it was would
    // hang the measurement.
    if (typed.endsWith(' ')) continue;
    // The pause lies outside the measured time and sets the letters apart.
    await new Promise((resolve) => setTimeout(resolve, 80));
    const { promise: changed, resolve } = Promise.withResolvers();
    const changes = new MutationObserver(resolve);
    // Observes before the event is sent, or a change made while it is being handled would be
    // missed.
    changes.observe(list, { subtree: true, childList: true, characterData: true });
    const start = performance.now();
    box.value = typed;
    box.dispatchEvent(new InputEvent('input', { inputType: 'insertText' }));
    await changed;
    // Asking for the rectangle forces the layout, so that its cost falls within the measured time.
    list.getBoundingClientRect();
    times.push(performance.now() - start);
    changes.disconnect();
  }
  return times;
}
