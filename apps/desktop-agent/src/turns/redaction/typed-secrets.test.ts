import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';

import { startTestRuntime } from '../../testing/start-test-runtime.ts';
import { maskTypedSecrets } from './typed-secrets.ts';

/** What stands before a secret, the secret, and what follows. */
const TYPED = [
  ['my password is ', 'hunter2!x', ', log in'],
  ['Password: ', '"correct horse"', ''],
  ['-H "Authorization: Bearer ', 'eyJhbGci.eyJzdWIi.c2ln', '"'],
  ['export SOME_API_KEY=', 'sk-live-4f9a8b7c', ' first'],
  ['key ', `AKIA${'Q7'.repeat(8)}`, '.'],
  ['https://jo:', 's3cr@t-pw', '@shop.test/a'],
  ['https://shop.test/a?access_token=', 'ya29.a0Af', '&page=2'],
  ['pay with ', '4242 4242 4242 4242', '.'],
  ['', '-----BEGIN RSA PRIVATE KEY-----\nMIIEowIBAAKC\n-----END RSA PRIVATE KEY-----', ' is it'],
] as const;

test.each(TYPED)('masks what follows %j, once', (before, secret, after) => {
  const masked = `${before}[redacted]${after}`;
  expect(maskTypedSecrets(`${before}${secret}${after}`)).toBe(masked);
  expect(maskTypedSecrets(masked)).toBe(masked);
});

test.each([
  'My password is expired. The password is too short, and a password is required. This password isn’t mine.',
  'Bearer tokens go into the Authorization: Bearer header; set API_KEY=$KEY or MAX_TOKENS=4096.',
  'Order 4242 4242 4242 4243 of 1767000000000 at https://shop.test:8080/a@b/4242424242424242',
])('leaves %j', (text) => {
  expect(maskTypedSecrets(text)).toBe(text);
});

test('no typed secret is in a file or a log line after its turn', async () => {
  const runtime = await startTestRuntime();
  for (const [index, parts] of [TYPED.slice(0, 5), TYPED.slice(5)].entries()) {
    const message = parts.map((part) => part.join('')).join('\n');
    const task = {
      id: `thread-${index}`,
      title: message,
      command: message,
      messages: [{ role: 'user', text: message }],
    };
    await runtime.call('POST', '/api/agent-turn', { message, threadId: task.id, taskHistory: task });
    await runtime.call('POST', '/api/task-history', { task });
  }
  await runtime.crash();

  const entries = await readdir(join(runtime.profileFolder, '../..'), {
    recursive: true,
    withFileTypes: true,
  });
  const files = entries
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name));
  const kept = [runtime.output, ...(await Promise.all(files.map((file) => readFile(file, 'utf8'))))].join(
    '\n',
  );
  expect(kept).toContain('pay with [redacted]');
  const telling = TYPED.map(([, secret]) => secret.split('\n')[1] ?? secret.replaceAll('"', ''));
  expect(telling.filter((secret) => kept.includes(secret))).toEqual([]);
});
