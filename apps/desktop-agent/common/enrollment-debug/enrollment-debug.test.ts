import { expect, test } from 'vitest';

import { credentialDebugSecrets, redactEnrollmentDebug } from './redaction.ts';
import { createEnrollmentDebug } from './report.ts';

test.each([
  ['Authorization: bearer abc.def, more', 'Authorization: Bearer [redacted], more'],
  ['{"access_token": "x y", "a": 1}', '{"access_token": [redacted], "a": 1}'],
  ['apiKey=12; password = p}', 'apiKey=[redacted]; password = [redacted]}'],
  ['token eyJhbGciOi.J9 end', 'token [redacted token] end'],
  ['aaaaaaaaaaaa.bbbbbbbbbbbb.cccccccc', '[redacted token]'],
  ['got <Buffer 0a ff 10 ... 50 more bytes>', 'got [redacted binary]'],
  ['at https://joe:pw@a.example/x?code=1#y now', 'at https://a.example/x now'],
  ['at https://[bad now', 'at [redacted URL] now'],
  ['the word hunter22 and five5', 'the word [redacted] and five5'],
])('%j becomes %j', (text, redacted) => {
  expect(redactEnrollmentDebug(text, ['five5', 'hunter2', 'hunter22'])).toBe(redacted);
});

test('secrets are found wherever a credential keeps them', () => {
  const loop: Record<string, unknown> = { short: 'abc', list: ['second secret', 5] };
  loop.self = loop;
  expect(credentialDebugSecrets({ refresh: 'first secret', loop })).toEqual([
    'first secret',
    'second secret',
  ]);
  expect(credentialDebugSecrets('the secret')).toEqual(['the secret']);
});

test('a report tells the chain of failures without what must stay here', () => {
  const failures = Array.from({ length: 7 }, (_, index) => new Error(`step ${index} with verysecret`));
  for (const [index, failure] of failures.entries()) failure.cause = failures[index + 1];
  const env = { ORVAN_AI_BROKER_TOKEN: 'verysecret', ORVAN_AI_BROKER_URL: 'https://ai.example/v1?k=1' };
  const report = createEnrollmentDebug(failures[0], { stage: 'host', operation: 'get.decrypt' }, [], env);

  expect(JSON.stringify(report)).not.toContain('verysecret');
  expect(report).toMatchObject({
    stage: 'host',
    operation: 'get.decrypt',
    brokerOrigin: 'https://ai.example',
  });
  let chain: unknown = report.error;
  for (let step = 0; step <= 4; step++) {
    expect(chain).toMatchObject({ name: 'Error', message: `step ${step} with [redacted]` });
    chain = (chain as { cause: unknown }).cause;
  }
  expect(chain).toBeNull();
});

test('a failure that causes itself, and one of endless words, still make a report', () => {
  const failure: Error & { errors?: unknown[] } = new Error('again');
  failure.cause = failure;
  failure.errors = Array.from({ length: 9 }, () => new Error('x'.repeat(50_000)));
  const report = createEnrollmentDebug(failure);
  expect(report.error).toMatchObject({ cause: { message: 'Circular cause omitted' } });
  expect(JSON.stringify(report).length).toBeLessThan(70_000);
});
