import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { expect, onTestFinished, test } from 'vitest';

import { membersOf } from '#shared/checks.ts';
import { type HostedServiceOptions, startHostedService } from '../start-hosted-service.ts';
import { call } from '../test-client.ts';
import type { SessionReply } from './types.ts';

async function start(options?: HostedServiceOptions) {
  const service = await startHostedService(options);
  onTestFinished(() => service.close());
  return service;
}

function sessionIn({ body }: { body: unknown }): SessionReply {
  return membersOf(body).session as SessionReply;
}

const refreshWith = ({ deviceId, refreshToken }: SessionReply, refreshRequestId: string) => ({
  body: { deviceId, refreshToken, refreshRequestId },
});

test('lets a device in, and keeps it in when the reply to its refresh gets lost', async () => {
  const service = await start();
  const enrolled = await call(service, 'POST /auth/v1/enroll', { body: { installationId: 'one' } });
  const first = sessionIn(enrolled);
  expect(enrolled.headers.get('x-request-id')).toMatch(/^[0-9a-f-]{36}$/);

  service.interfere('/auth/v1/token', { lost: true });
  await expect(call(service, 'POST /auth/v1/token', refreshWith(first, 'r1'))).rejects.toThrow();
  const second = sessionIn(await call(service, 'POST /auth/v1/token', refreshWith(first, 'r1')));
  expect(second.refreshToken).not.toBe(first.refreshToken);
  expect(sessionIn(await call(service, 'POST /auth/v1/token', refreshWith(first, 'r1')))).toEqual(second);

  const stolen = await call(service, 'POST /auth/v1/token', refreshWith(first, 'r2'));
  expect(stolen).toMatchObject({ status: 401, body: { ok: false, code: 'AUTH_SESSION_REVOKED' } });
  const account = await call(service, 'GET /auth/v1/account', { token: second.accessToken });
  expect(account.body).toMatchObject({ ok: true, account: { verified: false } });
});

test('refuses access tokens that are altered, ended or over', async () => {
  let now = 0;
  const service = await start({ accessSeconds: 60, now: () => now });
  const { accessToken: token, refreshToken } = service.enroll();
  const status = async (shown: string) =>
    (await call(service, 'GET /auth/v1/account', { token: shown })).status;

  expect(await status(token)).toBe(200);
  expect(await status(`${token.slice(0, -2)}xx`)).toBe(401);
  expect(await status(refreshToken)).toBe(401);
  service.endAccess();
  expect(await status(token)).toBe(401);
  const { accessToken: later } = service.enroll();
  now = 60_000;
  expect(await status(later)).toBe(401);
});

test('gives a revoked device its account back for the code in the mail, and for no other', async () => {
  const service = await start();
  const { deviceId, accessToken: token, refreshToken } = service.enroll();
  await call(service, 'POST /auth/v1/email/request', { token, body: { email: ' Ada@Example.com ' } });
  // The page may be opened again, such as after a restart.
  for (const _ of ['first', 'again']) {
    const page = await fetch(service.mails[0]?.text.replace('Open ', '') ?? '');
    expect(await page.text()).toContain('Your email is verified');
  }
  service.revokeDevices();
  const refused = await call(service, 'POST /auth/v1/token', {
    body: { deviceId, refreshToken, refreshRequestId: 'r1' },
  });
  expect(refused.status).toBe(401);

  const request = (email: string) =>
    call(service, 'POST /auth/v1/recovery/request', { body: { deviceId, email } });
  await request('eve@example.com');
  expect(service.mails).toHaveLength(1);
  const { challengeId } = membersOf(membersOf((await request('ada@example.com')).body).session);
  const code = /\d{6}/.exec(service.mails[1]?.text ?? '')?.[0];
  const complete = (entered: string) =>
    call(service, 'POST /auth/v1/recovery/complete', { body: { deviceId, challengeId, code: entered } });

  expect((await complete('none')).body).toMatchObject({ ok: false, code: 'AUTH_RECOVERY_INVALID' });
  const session = sessionIn(await complete(` ${code} `));
  expect(session).toMatchObject({ deviceId, email: 'ada@example.com' });
  const account = await call(service, 'GET /auth/v1/account', { token: session.accessToken });
  expect(account.body).toMatchObject({ account: { primaryEmail: 'ada@example.com', verified: true } });
});

test('knows its devices after a restart, without having written down a token', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'hosted-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const first = await start({ folder });
  const session = sessionIn(await call(first, 'POST /auth/v1/enroll', { body: { installationId: 'one' } }));
  await first.close();

  const second = await start({ folder });
  expect(second.url, 'links in its mail still lead there').toBe(first.url);
  const account = await call(second, 'GET /auth/v1/account', { token: session.accessToken });
  expect(account.status).toBe(200);
  const besides = await start({ folder });
  expect(new URL(besides.url).port, 'the port is taken').not.toBe(new URL(first.url).port);
  expect(await readFile(join(folder, 'state.json'), 'utf8')).not.toContain(session.refreshToken);
});

test('a device comes back in after the service has lost its memory', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'hosted-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const first = await start({ folder });
  const session = sessionIn(await call(first, 'POST /auth/v1/enroll', { body: { installationId: 'one' } }));
  await first.close();
  await writeFile(join(folder, 'state.json'), '{"accou');

  const second = await start({ folder });
  const { accessToken: token } = sessionIn(
    await call(second, 'POST /auth/v1/token', refreshWith(session, 'r1')),
  );
  expect((await call(second, 'GET /auth/v1/account', { token })).status).toBe(200);
});
