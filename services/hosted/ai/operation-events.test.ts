import { expect, test } from 'vitest';

import { eventsIn } from '../test-client.ts';
import type { OperationReply } from './operation.ts';
import { operationEvents } from './operation-events.ts';

test('gives signs of life until the reply is there, even when it is a refusal', async () => {
  const { promise, resolve } = Promise.withResolvers<OperationReply>();
  const events = operationEvents('imageOptions', promise, 1);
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
