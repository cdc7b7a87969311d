import { expect, test } from 'vitest';

import { eventsIn } from '../test-client.ts';
import type { OperationReply } from './operation.ts';
import { createGrowingText, operationEvents } from './operation-events.ts';

test('gives signs of life until the reply is there, even when it is a refusal', async () => {
  const { promise, resolve } = Promise.withResolvers<OperationReply>();
  const events = operationEvents('imageOptions', promise, undefined, 1);
  const first = await events.next();
  expect(eventsIn(String(first.value))).toEqual([{ type: 'operation.progress', operation: 'imageOptions' }]);

  resolve({ status: 402, error: { message: 'No credits are left.' } });
  let last: unknown;
  for await (const event of events) last = eventsIn(event)[0];
  expect(last).toEqual({
    type: 'operation.failed',
    status: 402,
    error: { message: 'No credits are left.' },
  });
});

test('a text is shown while it is written, from the first words', async () => {
  const text = createGrowingText();
  const { promise, resolve } = Promise.withResolvers<OperationReply>();
  const events = operationEvents('answerWithOpenAI', promise, text);
  const shown: unknown[] = [];
  const reading = (async () => {
    for await (const event of events) {
      const [told] = eventsIn(event) as { events?: unknown }[];
      shown.push(told?.events);
      if (shown.length === 1) text.tell('Tides come');
      if (shown.length === 2) resolve({ result: 1, snapshots: ['Tides come twice.'] });
    }
  })();
  text.tell('Tides');
  await reading;
  const expected = ['Tides', 'Tides come', 'Tides come twice.'];
  expect(shown).toEqual(expected.map((said) => [{ type: 'display.snapshot', text: said }]));
});
