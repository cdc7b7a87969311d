import { expect, test } from 'vitest';

import { failureFacts } from './coded-error.ts';

const NOTHING = { name: '', code: '', message: '' };

test.each<[string, unknown, object]>([
  ['nothing', null, NOTHING],
  ['a text', 'offline', NOTHING],
  [
    'the engine’s own error, whose code 0 is none',
    new DOMException('gone', 'OperationError'),
    { name: 'OperationError', code: '', message: 'gone' },
  ],
  [
    'a refusal of the service',
    Object.assign(new Error('full'), {
      code: 'QUOTA',
      status: 429,
      retryable: false,
      retryAfterSeconds: 30,
      scope: 'daily',
    }),
    {
      name: 'Error',
      code: 'QUOTA',
      message: 'full',
      status: 429,
      retryable: false,
      retryAfterSeconds: 30,
      scope: 'daily',
    },
  ],
  [
    'numbers written as text',
    { statusCode: '503', retryAfterSeconds: '2.5' },
    { ...NOTHING, status: 503, retryAfterSeconds: 2.5 },
  ],
  [
    'members of other kinds',
    {
      status: 'failed',
      retryable: 'no',
      automaticRetryAllowed: 0,
      retryAfterSeconds: [],
      scope: {},
      secureStorageRecoveryAction: 'erase',
    },
    NOTHING,
  ],
])('%s', (_, error, facts) => {
  expect(failureFacts(error)).toEqual(facts);
});
