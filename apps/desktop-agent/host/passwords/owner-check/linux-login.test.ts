import { execFileSync, spawnSync } from 'node:child_process';
import { expect, onTestFinished, test, vi } from 'vitest';

import { createPasswordAuthorization } from './authorization.ts';
import {
  type AskLoginPassword,
  type CheckPolkit,
  checkLoginPassword,
  createLinuxOwnerCheck,
} from './linux-login.ts';

function open(answers: readonly (string | undefined)[], polkit: Awaited<ReturnType<CheckPolkit>>) {
  const left = [...answers];
  const ask = vi.fn<AskLoginPassword>(async () => left.shift());
  const run = createLinuxOwnerCheck(ask, {
    checkPolkit: async () => polkit,
    checkPassword: async (password) => password === 'right',
  });
  return { ask, authorize: createPasswordAuthorization({ helperPath: '', platform: 'linux', run }) };
}

test.each([
  ['confirmed', [], true, 0],
  ['refused', ['right'], false, 0],
  ['no-dialog', ['right'], true, 1],
  ['no-dialog', ['wrong', 'right'], true, 2],
  ['no-dialog', ['wrong', undefined, 'right'], false, 2],
  ['no-dialog', ['1', '2', '3', 'right'], false, 3],
] as const)('with %s by the desktop and %j typed the answer is %s', async (polkit, typed, answer, asked) => {
  const { ask, authorize } = open(typed, polkit);
  expect(await authorize()).toBe(answer);
  expect(ask.mock.calls.map(([{ reason, isRetry }]) => [reason, isRetry])).toEqual(
    Array.from({ length: asked }, (_, index) => ['access your saved passwords', index > 0]),
  );
});

/** Only an administrator can make somebody to log in as; elsewhere there is just the wrong password. */
const canAddUser =
  process.platform === 'linux' && process.getuid?.() === 0 && !spawnSync('useradd', ['--help']).error;

test.skipIf(!canAddUser)(
  'the system itself judges the login password',
  async () => {
    const username = `orvan-${crypto.randomUUID().slice(0, 8)}`;
    // Each of these waits for others who are changing accounts.
    const change = (program: string, args: string[] = [], input = '') =>
      vi.waitFor(() => execFileSync(program, args, { input, stdio: 'pipe' }), { timeout: 20_000 });
    await change('useradd', ['--no-create-home', username]);
    onTestFinished(async () => void (await change('userdel', [username])));
    await change('chpasswd', [], `${username}:right one\n`);
    const uid = Number(execFileSync('id', ['-u', username], { encoding: 'utf8' }));
    const check = (password: string, user = { username, uid }) =>
      checkLoginPassword(password, undefined, user);

    expect(await check('right one')).toBe(true);
    const wrong = ['wrong', '', 'right one\nright one'].map((password) => check(password));
    expect(await Promise.all(wrong)).toEqual([false, false, false]);
    // An administrator is asked like everybody else.
    expect(await check('wrong', { username, uid: 0 })).toBe(false);
    // Nobody is confirmed by an account that needs no password.
    await change('passwd', ['--delete', username]);
    expect(await check('anything')).toBe(false);
  },
  60_000,
);
