import { createPublicKey, verify } from 'node:crypto';

import { expect, onTestFinished, test } from 'vitest';

import { type JsonRecord, membersOf } from '#shared/checks.ts';
import { validateDesktopProductPolicy } from '#shared/policy/desktop-product-policy.ts';
import { startHostedService } from '../start-hosted-service.ts';
import { call } from '../test-client.ts';

const DAY_MS = 24 * 3_600_000;

async function startWithReader() {
  const clock = { now: Date.now() };
  const service = await startHostedService({ now: () => clock.now });
  onTestFinished(() => service.close());
  const { accessToken: token } = service.enroll();
  const read = async (headers = {}) => {
    const reply = await call(service, 'GET /config/v2/desktop', { token, headers });
    const { policy, signature } = membersOf(
      membersOf(membersOf(reply.body).manifest).productPolicy,
    ) as JsonRecord & { policy: JsonRecord; signature: string };
    return { ...reply, policy, signature };
  };
  const isSigned = (value: unknown, signature: string) => {
    const key = createPublicKey({
      key: Buffer.from(service.signingPublicKey, 'base64'),
      format: 'der',
      type: 'spki',
    });
    return verify(null, Buffer.from(JSON.stringify(value)), key, Buffer.from(signature, 'base64'));
  };
  return { clock, service, read, isSigned };
}

test('signs a policy that desktops accept', async () => {
  const { clock, read, isSigned } = await startWithReader();
  const { policy, signature, headers, body } = await read();

  expect(signature).toMatch(/^[A-Za-z0-9+/]{86}==$/);
  expect(isSigned(policy, signature)).toBe(true);
  expect(isSigned({ ...policy, surprise: true }, signature)).toBe(false);
  expect(() => validateDesktopProductPolicy(policy)).not.toThrow();
  expect(Date.parse(String(policy.issuedAt))).toBe(clock.now);
  expect(Date.parse(String(policy.expiresAt)) - clock.now).toBe(7 * DAY_MS);
  expect(headers.get('x-orvan-cache-ttl-seconds')).toBe(String(membersOf(body).cacheTtlSeconds));
});

test('lets clients keep what they have for a day, or until something changes', async () => {
  const { clock, service, read } = await startWithReader();
  const etag = (await read()).headers.get('etag') ?? '';
  const again = () => read({ 'if-none-match': etag });

  expect(await again()).toMatchObject({ status: 304, text: '' });
  clock.now += DAY_MS;
  expect((await again()).status).toBe(200);
  service.publish({ policy: { homeCards: [] }, manifest: { disabledCapabilities: ['send_email'] } });
  expect(await again()).toMatchObject({
    status: 200,
    policy: { homeCards: [] },
    body: { manifest: { disabledCapabilities: ['send_email'] } },
  });
});
