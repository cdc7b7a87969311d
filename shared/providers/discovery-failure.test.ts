import { expect, test } from 'vitest';

import { discoveryFailure } from './discovery-failure.ts';

test.each([
  [
    { name: 'TimeoutError', statusCode: 504 },
    { reason: 'timeout', httpStatus: 504 },
  ],
  [{ code: 'ETIMEDOUT' }, { reason: 'timeout' }],
  [
    { statusCode: '404', message: 'GET https://example.com' },
    { reason: 'http_error', httpStatus: 404 },
  ],
  [{ statusCode: 302 }, { reason: 'request_failed' }],
  [null, { reason: 'request_failed' }],
])('%j is recorded as %j', (error, expected) => {
  expect(discoveryFailure('metadata', error)).toEqual({ stage: 'metadata', ...expected });
});
