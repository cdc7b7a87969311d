import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';

import { bundleOf } from '#common/bundles.ts';
import { findFreePort } from '#common/network/free-port.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { SandboxBrowserPlan } from '#shared/browser/plan.ts';
import type { HostToRuntimeMessage, RuntimeToHostMessage } from '#shared/processes/messages.ts';
import { ensureBundles } from '../../../scripts/bundles/ensure-bundles.ts';
import { startHostedService } from '../../../services/hosted/start-hosted-service.ts';
import { VOICE_BODY_LIMIT } from './runtime/body-limits.ts';
import { createProposals } from './turns/approvals/proposals.ts';
import { testStep } from './turns/approvals/testing/test-step.ts';

test('started by hand it opens its profile, answers and ends in order', async () => {
  const { child, output, get } = await startServer();
  await vi.waitFor(() => expect(output()).toContain(`${BRAND_NAME} is running at http://127.0.0.1:`), WAIT);
  expect(await get('/api/health')).toMatchObject({
    status: 200,
    body: { ok: true, runtime: { state: 'ready' } },
  });
  expect(await get('/api/nothing')).toMatchObject({ status: 404, body: { ok: false, error: 'Not found.' } });
  expect((await get('/', { method: 'HEAD' })).status).toBe(404);
  child.kill('SIGINT');
  child.kill('SIGINT');
  expect(await once(child, 'exit')).toEqual([0, null]);
});

test('started by the host it tells how far it is, answers two pages at once and gets access and configuration once there is a UI', async () => {
  const service = await startHostedService();
  onTestFinished(() => service.close());
  const { messages, send, get, child, dataRoot } = await startServer({
    ORVAN_EMBEDDED: '1',
    ORVAN_AI_BROKER_URL: service.url,
    ORVAN_CONFIG_SIGNING_PUBLIC_KEY: service.signingPublicKey,
  });
  const activation = await message('orvan-profile:activate');
  expect((await get('/api/startup-status')).body).toMatchObject({
    state: 'starting',
    stage: 'profile_activation',
  });
  expect((await get('/api/connections/provider/callback?code=1')).status).toBe(503);
  const { profileId } = activation;
  // The last runtime has left a step on a page, which ended with it.
  const left = createProposals({ rootDir: join(dataRoot, 'profiles', profileId) });
  const sandboxPlan = {} as SandboxBrowserPlan;
  const { standing } = await left.propose(testStep('Order', { plans: { sandboxPlan } }));
  await vi.waitFor(() => {
    // On a busy machine the first answer may come too late, and the runtime waits until it is to try again.
    send({ type: 'orvan-runtime:retry' });
    for (const { requestId } of sent('orvan-profile:activate'))
      send({ type: 'orvan-profile:activate-result', requestId, profileId, ok: true });
    expect(stages()).toContain('ready');
  }, WAIT);
  expect([...new Set(stages())]).toEqual([
    'server_listen',
    'local_profile',
    'profile_activation',
    'hosted_services',
    'ready',
  ]);

  const call = { type: 'orvan-api:dispatch', method: 'PUT', headers: {}, body: new Uint8Array(9) } as const;
  send({ ...call, requestId: 'one:1', url: '/api/nobody' });
  send({ ...call, requestId: 'two:1', url: '/api/health', method: 'GET' });
  await vi.waitFor(() => expect(sent('orvan-api:dispatch-result')).toHaveLength(2), WAIT);
  expect(sent('orvan-api:dispatch-result')).toEqual(
    expect.arrayContaining([
      expect.objectContaining({ requestId: 'one:1', status: 405, body: 'Method not allowed' }),
      expect.objectContaining({ requestId: 'two:1', status: 200 }),
    ]),
  );

  send({ type: 'orvan-runtime:resource-sample' });
  expect(await message('orvan-runtime:resource-result')).toMatchObject({ pid: child.pid });

  expect(service.requests).toEqual([]);
  send({ type: 'orvan-runtime:renderer-ready' });
  await vi.waitFor(() => {
    send({ ...call, requestId: 'three:1', url: '/api/config/site-urls', method: 'GET' });
    expect(sent('orvan-api:dispatch-result').at(-1)).toMatchObject({ requestId: 'three:1', status: 200 });
  }, WAIT);
  expect(service.requestsTo('/auth/v1/enroll')).toHaveLength(1);
  // Windows that have stayed still offer it, and ask nothing anew.
  const { proposal } = await message('orvan-turns:proposal-changed');
  expect(proposal).toMatchObject({ approvalToken: standing.approvalToken, state: 'expired' });

  // Without its host it must not go on writing the profile.
  child.disconnect();
  expect(await once(child, 'exit')).toEqual([0, null]);

  function sent<Type extends RuntimeToHostMessage['type']>(type: Type) {
    return messages.filter(
      (each): each is Extract<RuntimeToHostMessage, { type: Type }> => each.type === type,
    );
  }
  function message<Type extends RuntimeToHostMessage['type']>(type: Type) {
    return vi.waitFor(() => sent(type)[0] ?? expect.unreachable(`no ${type}`), WAIT);
  }
  function stages() {
    return sent('orvan-runtime:startup-stage').map(({ stage }) => stage);
  }
});

test('a body may be as large as the limit and no larger', async () => {
  const { get } = await startServer();
  await vi.waitFor(() => get('/api/health'), WAIT);
  const post = (body: BodyInit) => get('/api/nothing', { method: 'POST', body });
  const [fits, tooLarge, streamed, broken] = await Promise.all([
    post(new Uint8Array(VOICE_BODY_LIMIT)),
    post(new Uint8Array(VOICE_BODY_LIMIT + 1)),
    post(new Blob([new Uint8Array(VOICE_BODY_LIMIT + 1)]).stream()),
    get('/api/nothing', { method: 'POST', body: '{', headers: { 'content-type': 'application/json' } }),
  ]);
  expect(fits.status).toBe(404);
  expect(tooLarge).toEqual({ status: 413, body: { ok: false, error: 'Request body is too large.' } });
  expect(streamed).toEqual(tooLarge);
  expect(broken).toEqual({
    status: 400,
    body: { ok: false, error: 'Request body must contain valid JSON.' },
  });
});

test('it says why it cannot start', async () => {
  const { port, free } = await takePort();
  onTestFinished(free);
  const servers = await Promise.all([
    startServer({ ORVAN_ENV: 'staging' }),
    startServer({ ORVAN_PORT: port }),
  ]);
  const codes = await Promise.all(servers.map(({ child }) => once(child, 'close')));
  expect(codes).toEqual([
    [1, null],
    [1, null],
  ]);
  expect(servers[0].output()).toContain('Unsupported ORVAN_ENV "staging". Use local, test, or production.');
  expect(servers[1].output()).toContain('EADDRINUSE');
});

const WAIT = { interval: 20 };

async function startServer(environment: Record<string, string> = {}) {
  const dataRoot = await mkdtemp(join(tmpdir(), 'runtime-'));
  const port = String(await findFreePort());
  await ensureBundles();
  const child = fork(bundleOf(join(import.meta.dirname, 'server.ts')), {
    env: { PATH: process.env.PATH, ORVAN_PORT: port, ORVAN_DATA_DIR: dataRoot, ...environment },
    execArgv: [],
    serialization: 'advanced',
    silent: true,
  });
  onTestFinished(async () => {
    await end(child);
    await rm(dataRoot, { recursive: true });
  });

  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream?.on('data', (text) => (output += text));
  const messages: RuntimeToHostMessage[] = [];
  child.on('message', (message: RuntimeToHostMessage) => messages.push(message));

  async function get(path: string, options?: RequestInit) {
    const response = await fetch(`http://127.0.0.1:${port}${path}`, {
      duplex: 'half',
      ...options,
    } as RequestInit);
    const text = await response.text();
    return { status: response.status, body: text.startsWith('{') ? JSON.parse(text) : text };
  }
  const send = (message: HostToRuntimeMessage) => child.send(message);
  return { child, output: () => output, messages, send, get, dataRoot };
}

async function end(child: ChildProcess): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  child.kill('SIGKILL');
  await once(child, 'exit');
}

async function takePort() {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const free = () => new Promise<void>((resolve) => server.close(() => resolve()));
  return { port: String((server.address() as AddressInfo).port), free };
}
