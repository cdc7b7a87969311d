import { setTimeout } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { acquireNativeBrowserRenderLease } from '../../apps/desktop-agent/src/browser/native/render-lease.ts';
import { snapshotNodes } from '../../apps/desktop-agent/src/browser/session/snapshot-text.ts';
import { SETTLE_MS } from '../../apps/desktop-agent/src/browser/session/tool-server.ts';
import { runBrowserAutomationTask } from '../../apps/desktop-agent/src/browser/task/run-browser-task.ts';
import type { Decide } from '../../apps/desktop-agent/src/browser/task/types.ts';
import { openTestTabs } from '../../apps/desktop-agent/src/browser/testing/open-test-tabs.ts';
import { type Measurement, median } from '../measurement.ts';

export const measurements: readonly Measurement[] = [
  {
    name: 'A step of the agent on a page',
    goal: 'at most 50 ms more than the library alone',
    measure: browserStep,
  },
];

const STEPS = 20;
/** What a decision takes here. It is taken off again; work that runs beside it keeps nobody waiting. */
const THINKING_MS = 100;
const rows = Array.from(
  { length: 30 },
  (_, row) => `<li><a href="/${row}">Item ${row}</a> costs ${row} euros`,
);
const PAGE = `<h1>Shop</h1><label>Search <input></label><label><input type="checkbox">In stock</label>
  <button onclick="count.value++">More</button><output id="count">0</output><ul>${rows.join('')}</ul>`;

async function browserStep(): Promise<string> {
  const tabs = await openTestTabs();
  const { info } = console;
  console.info = () => {};
  try {
    const page = await tabs.browserRuntime.context.newPage();
    await page.goto(tabs.serve(PAGE));
    // A task's page is hidden at first, and renders only under a lease.
    await acquireNativeBrowserRenderLease(page);
    const snapshot = () => page.ariaSnapshot({ mode: 'ai' });
    const alone = await timeOf(async () => page.getByRef(buttonIn(await snapshot())).click());
    // A click waits for its target to stand still before it, and for the page to settle after it.
    const button = (await page.$('button'))!;
    const waits = (await timeOf(() => button.hover({ trial: true }))) + SETTLE_MS.task;
    const ours = median(await stepsOfTask(page)) - waits - 2 * THINKING_MS;
    return `${ours.toFixed(0)} ms, the library alone ${alone.toFixed(0)} ms: ${(ours - alone).toFixed(0)} ms more`;
  } finally {
    console.info = info;
    await tabs.close();
  }
}

const buttonIn = (snapshot: string) =>
  snapshotNodes(snapshot).find(({ role }) => role === 'button')?.reference ?? '';

async function timeOf(step: () => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  while (times.length < STEPS) {
    const start = performance.now();
    await step();
    times.push(performance.now() - start);
  }
  return median(times);
}

/** From one question for a step to the next: a plan, a review and a click. */
async function stepsOfTask(page: Page): Promise<number[]> {
  const asked: number[] = [];
  const decide: Decide = async (kind, context) => {
    if (kind === 'step') asked.push(performance.now());
    await setTimeout(THINKING_MS);
    if (kind !== 'step') return { allowed: true, effect: 'prepare' };
    const args = JSON.stringify({ target: buttonIn(context.snapshot) });
    return { status: 'action', effect: 'prepare', tool: 'browser_click', arguments: args };
  };
  const { reason } = await runBrowserAutomationTask(page, 'Click', {
    decide,
    maxSteps: STEPS,
  });
  if (reason !== 'browser_step_limit') throw new Error(`The task ended with ${reason}.`);
  return asked.slice(1).map((time, index) => time - asked[index]!);
}
