import { expect, onTestFinished, test } from 'vitest';

import { startHostedService } from './start-hosted-service.ts';

test('announces no end of idle connections, which would be met by the next question', async () => {
  const service = await startHostedService();
  onTestFinished(() => service.close());
  const { headers } = await fetch(service.url);
  expect(headers.get('connection')).toBe('keep-alive');
  expect(headers.get('keep-alive')).toBeNull();
});
