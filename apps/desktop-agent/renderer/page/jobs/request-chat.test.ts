import { expect, it, vi } from 'vitest';
import type { JobSearchChatRequest } from '#shared/jobs/job-search.ts';
import type { ApiRequest } from '../../contracts/globals/api.ts';
import { requestChat } from './request-chat.ts';

const reply = { ok: true, execution: { jobSearchState: { stage: 'review' } } };
const line = (record: object) => `${JSON.stringify(record)}\n`;
const source = (name: string, status: string) =>
  line({ type: 'progress', progress: { phase: 'source', source: name, status } });

/** A runtime whose answer arrives in these pieces. */
function streaming(...pieces: string[]) {
  const body = () =>
    new ReadableStream({
      start(controller) {
        for (const piece of pieces) controller.enqueue(new TextEncoder().encode(piece));
        controller.close();
      },
    });
  const headers = { 'content-type': 'application/x-ndjson' };
  return vi.fn(async (..._given: unknown[]) => new Response(body(), { headers }));
}

const ask = (request: unknown, ...rest: [JobSearchChatRequest?, ((text: string) => void)?, AbortSignal?]) =>
  requestChat(request as ApiRequest, ...rest);

it('tells how far the sources are, and stops at the result', async () => {
  const told = vi.fn();
  const result = line({ type: 'result', result: reply });
  const [half, rest] = [result.slice(0, 20), result.slice(20)];
  const late = source('Late', 'searching');
  const request = streaming(
    source('A', 'searching') + source('B', 'failed'),
    source('A', 'completed') + half,
    rest + late,
  );
  expect(await ask(request, {}, told)).toEqual(reply);
  expect(told.mock.calls.at(-1)).toEqual(['- A: search complete\n- B: unavailable']);
  expect(told).toHaveBeenCalledTimes(3);
});

it('takes a result without a line break at its end, whatever its listener does', async () => {
  const request = streaming(source('A', 'searching'), line({ type: 'result', result: reply }).trim());
  const failing = () => {
    throw new Error('Broken.');
  };
  expect(await ask(request, {}, failing)).toEqual(reply);
});

it.each<[string, unknown, string]>([
  ['cannot be asked', async () => Promise.reject(new Error('Gone.')), 'Could not reach Job Search.'],
  ['is too old', async () => new Response('', { status: 405 }), 'does not support Job Search chat yet'],
  ['refuses', async () => new Response('', { status: 500 }), '(HTTP 500)'],
  ['fails midway', streaming(line({ type: 'error' })), 'could not finish this search'],
  ['sends no JSON', streaming('<html>\n'), 'unreadable response'],
  ['ends too early', streaming(source('A', 'searching')), 'incomplete response'],
])('keeps the request to send it again when the runtime %s', async (_name, request, message) => {
  const body: JobSearchChatRequest = {
    message: 'Hello',
    state: { stage: 'review', inputs: { roles: ['Pilot'] } },
  };
  const blocked = await ask(request, body);
  expect(blocked).toMatchObject({ ok: false, assistantMessage: expect.stringContaining(message) });
  const { jobSearchState: state } = blocked.execution;
  expect(state).toMatchObject({
    stage: 'retry',
    inputs: { roles: ['Pilot'] },
    presentation: { choices: [{ id: 'retry' }] },
  });

  const again = streaming(line({ type: 'result', result: reply }));
  await ask(again, { choice: 'retry', state });
  expect(again.mock.calls).toMatchObject([['/api/job-search/chat', { body }]]);
});

it('ends the wait when the user stops it', async () => {
  const stop = new AbortController();
  const headers = { 'content-type': 'application/x-ndjson' };
  const request = async () => new Response(new ReadableStream(), { headers });
  const asking = ask(request, {}, undefined, stop.signal);
  stop.abort();
  expect(await asking).toMatchObject({ ok: false });
});
