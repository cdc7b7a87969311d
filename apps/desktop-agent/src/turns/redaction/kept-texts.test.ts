import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';

import { TYPED_SECRETS } from '#shared/secrets/testing.ts';
import { startTestRuntime } from '../../testing/start-test-runtime.ts';

test('no typed secret is in a file or a log line after its turn', async () => {
  const runtime = await startTestRuntime();
  for (const [index, parts] of [TYPED_SECRETS.slice(0, 25), TYPED_SECRETS.slice(25)].entries()) {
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
  const telling = TYPED_SECRETS.map(([before, secret]) =>
    // A few digits may also stand in an id or a time.
    /^\d+$/.test(secret) ? `${before.slice(-5)}${secret}` : (secret.split('\n')[1] ?? secret),
  );
  expect(telling.filter((secret) => kept.includes(secret))).toEqual([]);
});
