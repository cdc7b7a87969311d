// The owner check of Linux: the person proves with their login that they are who is logged in.
import { spawn } from 'node:child_process';
import { userInfo } from 'node:os';

import type { RunHelper } from './authorization.ts';

/** Asks for the login password, again and again while `check` has a complaint. Ends when the person cancels, too. */
export type AskLoginPassword = (question: {
  readonly reason: string;
  readonly check: (password: string) => Promise<string | undefined>;
  readonly signal: AbortSignal;
}) => Promise<unknown>;

interface ProgramEnd {
  readonly exitCode: number | null;
  readonly complaint: string;
}

/** Installed with the application's package: only with it does polkit know the question. */
const POLKIT_ACTION = 'com.orvanta.passwords.use';
const PASSWORD_TRIES = 3;
/** An identity without any right, for asking as somebody else. */
const NOBODY = 65_534;

/**
 * Stands in for the helper program of other systems. The desktop's own dialog asks where polkit has one, and else one
 * of ours, whose password PAM judges.
 */
export function createLinuxOwnerCheck(
  askPassword: AskLoginPassword,
  login: { readonly checkPolkit: CheckPolkit; readonly checkPassword: CheckPassword } = {
    checkPolkit: checkPolkitLogin,
    checkPassword: checkLoginPassword,
  },
): RunHelper {
  async function isOwner(reason: string, signal: AbortSignal): Promise<boolean> {
    const answer = await login.checkPolkit(signal);
    if (answer !== 'no-dialog') return answer === 'confirmed';
    let [isRight, triesLeft] = [false, PASSWORD_TRIES];
    async function check(password: string): Promise<string | undefined> {
      isRight = await login.checkPassword(password, signal);
      triesLeft -= 1;
      return isRight || triesLeft === 0 ? undefined : 'That is not your login password. Try again.';
    }
    await askPassword({ reason, check, signal });
    return isRight;
  }

  return (_program, args, { timeout }, ended) => {
    const signal = AbortSignal.timeout(timeout);
    isOwner(args.at(-1) ?? '', signal).then(
      (confirmed) =>
        signal.aborted
          ? ended({ killed: true }, '', '')
          : ended(null, confirmed ? 'authorized' : 'refused', ''),
      () => ended({}, '', ''),
    );
  };
}

export type CheckPolkit = (signal: AbortSignal) => Promise<'confirmed' | 'refused' | 'no-dialog'>;

export async function checkPolkitLogin(signal: AbortSignal): Promise<'confirmed' | 'refused' | 'no-dialog'> {
  // It asks the administrator nothing.
  if (process.getuid?.() === 0) return 'no-dialog';
  const question = ['--action-id', POLKIT_ACTION, '--process', String(process.pid)];
  const MUST_ASK = 2;
  // Whatever passes without a question has checked nobody.
  if ((await run('pkcheck', question, { signal })).exitCode !== MUST_ASK) return 'no-dialog';
  const { exitCode } = await run('pkcheck', [...question, '--allow-user-interaction'], { signal });
  if (exitCode === MUST_ASK) return 'no-dialog';
  return exitCode === 0 ? 'confirmed' : 'refused';
}

export type CheckPassword = (password: string, signal: AbortSignal) => Promise<boolean>;

/** Has PAM judge the login password of the person who runs the application. */
export async function checkLoginPassword(
  password: string,
  signal?: AbortSignal,
  user: { readonly uid: number; readonly username: string } = userInfo(),
): Promise<boolean> {
  // Text of several lines would answer more questions than one.
  if (password === '' || /[\r\n\0]/.test(password)) return false;
  const { exitCode, complaint } = await run(
    'su',
    ['--shell', '/bin/sh', '--command', 'exit 0', '--', user.username],
    {
      input: `${password}\n`,
      // The administrator may become anybody without being asked.
      uid: user.uid === 0 ? NOBODY : user.uid,
      signal,
    },
  );
  // It passes without a question where a login needs no password, and then nothing was checked.
  return exitCode === 0 && complaint !== '';
}

function run(
  program: string,
  args: readonly string[],
  { input = '', uid, signal }: { input?: string; uid?: number; signal?: AbortSignal | undefined },
): Promise<ProgramEnd> {
  return new Promise((resolve) => {
    const child = spawn(program, args, {
      cwd: '/',
      stdio: ['pipe', 'ignore', 'pipe'],
      env: { PATH: '/usr/bin:/bin:/usr/sbin:/sbin', LC_ALL: 'C' },
      signal,
      ...(uid !== undefined && process.getuid?.() === 0 && { uid, gid: uid }),
    });
    let complaint = '';
    child.stderr.setEncoding('utf8').on('data', (text) => (complaint += text));
    child.once('error', () => resolve({ exitCode: null, complaint }));
    child.once('close', (exitCode) => resolve({ exitCode, complaint }));
    // A program that wants no input has closed its end.
    child.stdin.on('error', () => {}).end(input);
  });
}
