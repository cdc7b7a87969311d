import { expect, onTestFinished, test } from 'vitest';

import { startHostedService } from './start-hosted-service.ts';
import { call } from './test-client.ts';

test('meets the next requests to a path, in the order in which the trouble was made', async () => {
  const service = await startHostedService();
  onTestFinished(() => service.close());
  const path = '/public/v1/default-browser-offer';
  const gate = Promise.withResolvers<void>();
  service.interfere(path, { reply: { status: 503 }, times: 2 });
  service.interfere(path, { reply: (answered) => ({ ...answered, status: 201 }) });
  service.interfere(path, { after: gate.promise });
  const status = async () => (await call(service, `GET ${path}`)).status;

  expect([await status(), await status(), await status()]).toEqual([503, 503, 201]);
  const late = status();
  expect(await status()).toBe(200);
  expect(await Promise.race([late, 'waiting'])).toBe('waiting');
  gate.resolve();
  expect(await late).toBe(200);
  expect(service.requestsTo(path)).toHaveLength(5);
});
