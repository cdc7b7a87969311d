import { rename, symlink } from 'node:fs/promises';
import { expect, test, vi } from 'vitest';

import { rememberCodexRepository, rememberedCodexRepository } from '#common/codex-repository.ts';
import { CODEX_THREAD, codexEvents, installFakeCodex } from '../testing/fake-codex.ts';
import { openTestApps } from '../testing/open-test-apps.ts';

const DONE = { status: 'completed', message: 'Mended.', verification: ['Tests pass'] };

async function openCodex() {
  const codex = await installFakeCodex();
  for (const [name, value] of Object.entries({ ...codex.env, OPENAI_API_KEY: 'secret' }))
    vi.stubEnv(name, value);
  const apps = await openTestApps();
  const ask = (effect = 'state_change', task = {}) =>
    apps.turn('run_codex_task', effect, { description: 'Mend it', ...task });
  return { ...apps, ...codex, ask };
}

test('one app server answers everybody, and a sign-in is begun once and only at Codex’s own hosts', async () => {
  const { post, plan, starts } = await openCodex();
  const ask = async (what: string, body = {}) => (await post(`/api/codex/${what}`, body)).body;
  await plan({ signedIn: false, authUrl: 'https://auth.openai.com.example.com/' });
  expect(await ask('status', { privateSession: true })).toMatchObject({ ok: false });
  expect(await starts()).toEqual([]);
  expect(await Promise.all([ask('status'), ask('connect')])).toMatchObject([
    { state: 'signin_required' },
    { state: 'unavailable' },
  ]);

  await plan({ authUrl: 'https://auth.openai.com/?state=' });
  const waiting = await ask('connect');
  expect(waiting).toMatchObject({ state: 'waiting', authorizationUrl: expect.stringContaining('state=') });
  expect([await ask('connect'), await ask('status')]).toEqual([waiting, waiting]);
  await plan({ signedIn: true });
  expect(await ask('status')).toEqual({ ok: true, state: 'connected' });
  expect(await starts()).toHaveLength(1);
});

test('a task passes folder, sign-in and approval, and Codex gets nothing of our environment', async () => {
  const { ask, send, approve, plan, starts, repository, env, services } = await openCodex();
  vi.stubEnv('ORVAN_CODEX', `${env.ORVAN_CODEX}.missing`);
  expect(await ask()).toMatchObject({
    reason: 'codex_setup_required',
    nativeSetup: { state: 'unavailable' },
  });
  vi.stubEnv('ORVAN_CODEX', env.ORVAN_CODEX);
  await plan({ signedIn: false });
  const goOn = () => send('Do it', { continuation: 'native_setup_complete', nativeWorkspace: repository });
  expect(await goOn()).toMatchObject({ reason: 'codex_login_required', nativeSetup: { cwd: repository } });

  const message = 'Mended.\u2028Tests pass.';
  await plan({ signedIn: true, events: codexEvents({ ...DONE, message }) });
  const asked = await goOn();
  expect(asked.permission?.label).toBe(`Work in ${repository} with Codex`);
  expect(asked.approvalPreview).toEqual({ fields: [{ label: 'Task', value: 'Mend it' }] });
  expect(await approve(asked)).toMatchObject({
    ok: true,
    message,
    changes: [{ path: 'README.md' }],
    codexHandoff: { threadId: CODEX_THREAD },
  });
  const started = await starts();
  expect(started.filter(({ args }) => args[0] === 'exec')).toHaveLength(1);
  expect(
    started.flatMap(({ env }) => Object.keys(env)).filter((name) => /ORVAN|KEY|TOKEN/.test(name)),
  ).toEqual([]);

  await rememberCodexRepository(services.rootDir, repository);
  expect(await ask('state_change', { approvedStateChange: true })).toMatchObject({
    reason: 'permission_required',
  });
  await rename(repository, `${repository}-moved`);
  await symlink(`${repository}-moved`, repository);
  expect(await rememberedCodexRepository(services.rootDir)).toBeNull();
});

test.each([
  [
    'state_change',
    codexEvents({ ...DONE, verification: [' '] }),
    { reason: 'codex_outcome_unverified', outcomeUnknown: true },
  ],
  [
    'state_change',
    codexEvents({ ...DONE, status: 'blocked' }),
    { reason: 'codex_task_incomplete', codexHandoff: { threadId: CODEX_THREAD } },
  ],
  ['state_change', codexEvents(DONE).slice(0, 2), { outcomeUnknown: true }],
  ['state_change', [], { reason: 'codex_task_not_started' }],
  [
    'read',
    [{ type: 'turn.failed' }],
    { reason: 'codex_task_failed', outcomeUnknown: false, retryable: true },
  ],
])('a turn without a verified outcome is no success (%#)', async (effect, events, told) => {
  const { ask, approve, plan, repository } = await openCodex();
  await plan({ events });
  expect(await approve(await ask(effect, { cwd: repository }))).toMatchObject({ ok: false, ...told });
});
