/*
 * Tests the Linux owner check from two sides. The table drives the path from
 * `createPasswordAuthorization` through `createLinuxOwnerCheck` with a faked polkit answer and a
 * faked judge of passwords, and counts how many were judged. The last test has the real `su` judge
 * a temporary account, so it needs root and is skipped elsewhere.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { expect, onTestFinished, test, vi } from 'vitest';

import { createPasswordAuthorization } from './authorization.ts';
import {
  type AskLoginPassword,
  type CheckPolkit,
  checkLoginPassword,
  createLinuxOwnerCheck,
} from './linux-login.ts';

function open(typed: readonly string[], polkit: Awaited<ReturnType<CheckPolkit>>) {
  const complaints: (string | undefined)[] = [];
  const ask: AskLoginPassword = async ({ reason, check }) => {
    expect(reason).toBe('access your saved passwords');
    // `push` returns the new length, which is never 0 here, so the loop ends at the first password
    // without a complaint: the right one, or the last try.
    for (const password of typed) if (complaints.push(await check(password)) && !complaints.at(-1)) return;
  };
  const run = createLinuxOwnerCheck(ask, {
    checkPolkit: async () => polkit,
    checkPassword: async (password) => password === 'right',
  });
  return { complaints, authorize: createPasswordAuthorization({ helperPath: '', platform: 'linux', run }) };
}

// In the last row the third wrong password leaves no tries, so `check` has no complaint, the
// dialog ends and 'right' is never judged: 3 tries, refused.
test.each([
  ['confirmed', [], true, 0],
  ['refused', ['right'], false, 0],
  ['no-dialog', [], false, 0],
  ['no-dialog', ['right'], true, 1],
  ['no-dialog', ['wrong', 'right'], true, 2],
  ['no-dialog', ['wrong'], false, 1],
  ['no-dialog', ['1', '2', '3', 'right'], false, 3],
] as const)('with %s by the desktop and %j typed the answer is %s', async (polkit, typed, answer, tries) => {
  const { complaints, authorize } = open(typed, polkit);
  expect(await authorize()).toBe(answer);
  expect(complaints).toHaveLength(tries);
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
    // Registered as soon as the account exists, so that it is removed even if a later step fails.
    onTestFinished(async () => void (await change('userdel', ['--force', username])));
    await change('chpasswd', [], `${username}:right one\n`);
    const uid = Number(execFileSync('id', ['-u', username], { encoding: 'utf8' }));
    const check = (password: string, user = { username, uid }) =>
      checkLoginPassword(password, undefined, user);

    expect(await check('right one')).toBe(true);
    // Only 'wrong' gets as far as `su`; the empty text and the one with a line break are turned
    // down before.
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
