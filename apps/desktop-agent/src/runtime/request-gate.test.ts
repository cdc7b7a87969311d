import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { codedError } from '#shared/coded-error.ts';
import type { ApiDispatchRequest } from '#shared/processes/api-dispatch.ts';
import { readJsonRequest } from './body-readers.ts';
import { dispatchDesktopRequest } from './dispatch.ts';
import { invalidRequest } from './request-errors.ts';
import { createRequestGate } from './request-gate.ts';
import type { RouteFactory } from './route.ts';
import { createRouteChain, GROUND_ROUTES } from './route-chain.ts';
import { type Answer, createRouteTable, type RouteTable } from './route-table.ts';
import type { RuntimeServices } from './services.ts';
import { readSettings } from './settings.ts';
import { createRuntimeStartupLifecycle } from './startup.ts';

const COOKIE = 'theme=dark; orvan_session=to=ken';
const ORIGIN = 'http://127.0.0.1:4787';

const bridge = (call: Partial<ApiDispatchRequest>) => ({ bridgeAuthorized: true, ...call });

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

test.each<[string, Partial<ApiDispatchRequest>, number]>([
  ['start-up is open to everyone', { url: '/api/health?probe=1' }, 200],
  ['a stranger is refused', { url: '/api/notes' }, 403],
  ['a page of the session may read', { url: '/api/notes', headers: { cookie: COOKIE } }, 200],
  [
    'a page of another origin may not write',
    { method: 'POST', url: '/api/notes', headers: { cookie: COOKIE, origin: 'https://example.com' } },
    403,
  ],
  [
    'a page of the session may write',
    { method: 'POST', url: '/api/notes', headers: { cookie: COOKIE, origin: ORIGIN } },
    200,
  ],
  ['the host has checked its callers', bridge({ method: 'POST', url: '/api/notes' }), 200],
  ['a query string makes an exact route miss', bridge({ url: '/api/notes?all=1' }), 404],
  [
    'only JSON is read',
    bridge({
      method: 'POST',
      url: '/api/notes',
      headers: { 'content-type': 'text/plain', 'content-length': '5' },
    }),
    415,
  ],
  ['nobody takes it', bridge({ method: 'PUT', url: '/api/notes' }), 405],
])('%s', async (_, call, status) => {
  const { call: send } = await createReadyGate();
  expect((await send(call)).status).toBe(status);
});

test('before it is ready the runtime only tells how the start stands', async () => {
  const { call } = createGate();
  expect(await call(bridge({ url: '/api/notes' }))).toMatchObject({
    status: 503,
    body: { ok: false, code: 'RUNTIME_NOT_READY', state: 'starting', stage: 'server_listen' },
  });
  expect(await call({ url: '/api/startup-status' })).toMatchObject({
    status: 200,
    body: { state: 'starting' },
  });
});

test.each([
  [codedError('REQUEST_TOO_LARGE', 'x'), 413, { error: 'Request body is too large.' }],
  [codedError('INVALID_JSON', 'No JSON.'), 400, { error: 'No JSON.' }],
  [invalidRequest('A valid thread id is required.'), 400, { error: 'A valid thread id is required.' }],
  [codedError('SECURE_STORAGE_SETUP_REQUIRED', 'Access is needed.'), 409, { error: 'Access is needed.' }],
  [codedError('REQUEST_CANCELLED', 'x'), 499, { reason: 'request_cancelled' }],
  [AbortSignal.abort().reason, 499, { reason: 'request_cancelled' }],
  [codedError('EMAIL_VERIFICATION_REQUIRED', 'Verify.'), 402, { assistantMessage: 'Verify.' }],
  [codedError('PRODUCT_POLICY_UNAVAILABLE', 'No policy.'), 503, { retryable: true, authRequired: false }],
  [Object.assign(new Error('x'), { status: 402 }), 500, { error: expect.stringContaining('No AI credits') }],
  [new Error('Profile is already in use'), 500, { error: expect.stringContaining('Close that window') }],
  [new Error('secret'), 500, { error: `${BRAND_NAME} could not complete that request. Please try again.` }],
  [codedError('ENOSPC', 'write /x'), 500, { error: expect.stringContaining('no space left') }],
  [undefined, 500, { error: `${BRAND_NAME} could not complete that request. Please try again.` }],
])('a route that fails with %s is answered %i', async (error, status, body) => {
  const { call } = await createReadyGate(() => async () => {
    throw error;
  });
  expect(await call(bridge({}))).toMatchObject({ status, body: { ok: false, ...body } });
});

test('a GET that no route takes is a file of the UI', async () => {
  const { call, publicDir } = await createReadyGate();
  await writeFile(join(publicDir, 'index.html'), '{{BRAND_NAME}} {{ASSET_VERSION}}');
  await writeFile(join(publicDir, 'dot.png'), Uint8Array.of(0, 255));

  const page = await call({ url: '/?tab=1' });
  expect(page.body).toBe(`${BRAND_NAME} dev-local`);
  expect(page.headers).toMatchObject({
    'content-type': 'text/html; charset=utf-8',
    'set-cookie': 'orvan_session=to%3Dken; HttpOnly; SameSite=Strict; Path=/',
  });
  expect(Uint8Array.from((await call({ url: '/dot.png' })).body as Uint8Array)).toEqual(
    Uint8Array.of(0, 255),
  );
  expect(await call({ url: '/..secret' })).toMatchObject({ status: 403, body: 'Forbidden' });
  expect(await call({ url: '/missing.js' })).toMatchObject({ status: 404, body: 'Not found' });
});

/** Its only route keeps notes, unless a test brings another. */
function createGate(create: RouteFactory = createNotesRoute) {
  const settings = { ...readSettings({ ORVAN_SESSION_TOKEN: 'to=ken' }, process.cwd()), publicDir: '' };
  const startup = createRuntimeStartupLifecycle({ bootstrap: async () => {} });
  const slots = [{ step: 1, name: 'notes', create }, ...GROUND_ROUTES.slice(-2)];
  const handle = createRequestGate({
    settings,
    snapshot: startup.snapshot,
    routes: () => createRouteChain(settings as RuntimeServices, slots),
  });
  const call = (fields: Partial<ApiDispatchRequest>) =>
    dispatchDesktopRequest(handle, { method: 'GET', url: '/', headers: {}, ...fields });
  return { call, startup, settings };
}

async function createReadyGate(create?: RouteFactory) {
  const { call, startup, settings } = createGate(create);
  settings.publicDir = await mkdtemp(join(tmpdir(), 'public-'));
  onTestFinished(() => rm(settings.publicDir, { recursive: true }));
  await startup.start();
  return { call, publicDir: settings.publicDir };
}

function createNotesRoute() {
  return createRouteTable({
    'GET /api/notes': (_request, reply) => reply.send([]),
    'POST /api/notes': (request, reply) => reply.send(readJsonRequest(request)),
  } satisfies Record<string, Answer> as RouteTable);
}
