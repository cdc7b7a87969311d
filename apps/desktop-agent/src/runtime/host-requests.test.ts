import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';

import type { HostToRuntimeMessage } from '#shared/processes/messages.ts';
import { createFakeHost } from './fake-host.ts';
import { createHostLink } from './host-link.ts';
import { createHostRequests } from './host-requests.ts';

const SESSION = { token: 't', expiresIn: 60 };
const STATUS = { ok: true, available: true, isDefault: false, message: '' } as const;

test('answers find the request they belong to', async () => {
  const { fake, requests } = createRequests();
  const answers = Promise.all([
    requests.readNativeNetworkStatus(),
    requests.readNativeNetworkStatus(),
    requests.readNativeDefaultBrowserStatus(),
  ]);
  const [first, second] = fake.of('orvan-network:status').map(({ requestId }) => requestId);
  const [browser] = fake.of('orvan-default-browser:read-status').map(({ requestId }) => requestId);
  fake.say({ type: 'orvan-network:status-result', requestId: second!, online: false });
  fake.say({ type: 'orvan-network:status-result', requestId: browser!, online: true });
  fake.say({ type: 'orvan-default-browser:status-result', requestId: browser!, status: STATUS });
  fake.say({ type: 'orvan-network:status-result', requestId: first!, online: true });
  expect(await answers).toEqual([true, false, STATUS]);
});

test('what the host does not tell is not known', async () => {
  const { fake, requests } = createRequests();
  const odd = requests.readNativeNetworkStatus();
  const { requestId } = fake.of('orvan-network:status')[0]!;
  fake.say({
    type: 'orvan-network:status-result',
    requestId,
    online: 'true',
  } as unknown as HostToRuntimeMessage);
  expect(await odd).toBeNull();
  expect(await requests.readNativeNetworkStatus(1)).toBeNull();

  const interrupted = requests.readNativeDefaultBrowserStatus();
  fake.leave();
  expect(await interrupted).toBeNull();
  expect(fake.heard).toHaveLength(3);
});

test('a connection that broke with the host is explained to nobody', async () => {
  const { fake, requests } = createRequests();
  const before = requests.readNativeNetworkStatus();
  fake.leave();
  const explained = Promise.race([before, requests.readNativeNetworkStatus()]);
  expect(await Promise.race([explained, sleep(50, 'still asked')])).toBe('still asked');
});

test('nor one that broke just before the channel tells that the host is gone', async () => {
  const { fake, requests } = createRequests();
  fake.breakPipe();
  const explained = requests.readNativeNetworkStatus();
  expect(await Promise.race([explained, sleep(50, 'still asked')])).toBe('still asked');
});

test('a refused account session says why', async () => {
  const { fake, requests } = createRequests();
  const refusal = expect(requests.setHostedAccountSession('https://example.com', SESSION)).rejects.toThrow(
    'Could not start the account session.',
  );
  const [request] = fake.of('orvan-browser:set-hosted-session');
  expect(request).toMatchObject({ url: 'https://example.com', ...SESSION });
  const { requestId } = request!;
  fake.say({ type: 'orvan-browser:set-hosted-session-result', requestId, ok: false, error: '' });
  await refusal;
});

test('without a host there is nothing to switch', async () => {
  const { fake, requests } = createRequests(false);
  expect(await requests.activateDesktopProfile('user_0123456789abcdef01234567')).toMatchObject({
    source: 'standalone',
  });
  expect(await requests.setHostedAccountSession('https://example.com', SESSION)).toMatchObject({ ok: true });
  expect(fake.heard).toEqual([]);
});

function createRequests(embedded = true) {
  const fake = createFakeHost();
  return { fake, requests: createHostRequests(createHostLink(fake.channel), embedded) };
}
