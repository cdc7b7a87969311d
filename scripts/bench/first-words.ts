/*
 * Measures the delay that the application adds between a model's first word and its appearance on
 * the page. A small HTTP server in this process plays the model: it answers the planning request
 * at once and streams the other answer slowly. `begunAt` links the two sides, as the server sets
 * it when an answer begins and the question loop waits for it.
 */
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout } from 'node:timers/promises';

import { startApplication } from '../../tests/fixture/application.ts';
import { type Measurement, median } from '../measurement.ts';

export const measurements: readonly Measurement[] = [
  { name: 'First words after the model’s first', goal: 'within 300 ms', measure: firstWords },
];

const QUESTIONS = 5;
const PLAN = '{"steps":[{"action":"direct_answer"}]}';

/** A model that writes ten words a second. */
async function firstWords(): Promise<string> {
  const userDataFolder = await mkdtemp(join(tmpdir(), 'orvan-bench-words-'));
  let begunAt = 0;
  const model = createServer(async (request, response) => {
    const isPlan = (await text(request)).includes('Plan what to do');
    if (isPlan) say(response, PLAN);
    else {
      // The time also becomes part of each word, so the page can tell this answer from earlier
      // ones that are still shown.
      begunAt = Date.now();
      for (let word = 0; word < 20; word++) {
        say(response, `word${begunAt} `);
        await setTimeout(100);
      }
    }
    // Both kinds of answer end with the same stop event and end mark.
    response.end(`data: {"choices":[{"delta":{},"finish_reason":"stop"}]}\n\ndata: [DONE]\n\n`);
  });
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await once(model.listen(0, '127.0.0.1'), 'listening');
  const { port } = model.address() as AddressInfo;
  const env = { ORVAN_MODEL_URL: `http://127.0.0.1:${port}/v1`, ORVAN_MODEL_NAME: 'slow' };
  const application = startApplication({ userDataFolder, env });
  try {
    const page = await (await application.firstWindow()).page();
    await page.locator('main.app:not([inert])').waitFor();
    const times: number[] = [];
    for (let asked = 0; asked < QUESTIONS; asked++) {
      const field = asked === 0 ? '#start-command' : '#command';
      await page.fill(field, 'Tell me something');
      // Must be cleared before Enter is pressed, or the loop below would go on at once with the
      // time of the last answer.
      begunAt = 0;
      await page.press(field, 'Enter');
      // Looking every 5 ms doesn't blur the result, since the server itself notes the time.
      while (begunAt === 0) await setTimeout(5);
      const shownAt = await page.evaluate(waitForWords, `word${begunAt}`);
      times.push(shownAt - begunAt);
      // An answer takes about 20 × 100 ms = 2 s, so it is over before the next question.
      await setTimeout(4000);
    }
    return `median ${median(times).toFixed(0)} ms, slowest ${Math.max(...times).toFixed(0)} ms`;
  } finally {
    await application.kill();
    model.close();
    await rm(userDataFolder, { recursive: true, force: true, maxRetries: 5 });
  }
}

function say(response: ServerResponse, content: string): void {
  // An answer is sent in many pieces, but its head can be written only once.
  if (!response.headersSent) response.writeHead(200, { 'content-type': 'text/event-stream' });
  response.write(`data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`);
}

/** Runs in the page. */
async function waitForWords(words: string): Promise<number> {
  // Looks once per frame, so a figure can be late by about that much.
  while (!document.getElementById('messages')?.textContent?.includes(words))
    await new Promise((resolve) => requestAnimationFrame(resolve));
  // `Date.now()` is used on both sides because `performance.now()` counts from a different start
  // in the page than in Node.
  return Date.now();
}
