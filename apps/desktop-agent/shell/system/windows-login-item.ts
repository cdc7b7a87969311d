import type { LoginItem, LoginItemState, Outcome } from '../types/index.ts';
import { runProgram } from './run-program.ts';

const WINDOWS = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion';
const RUN = `${WINDOWS}\\Run`;
/** Where the system notes what the person has switched off in its list of startup apps. */
const APPROVED = `${WINDOWS}\\Explorer\\StartupApproved\\Run`;

/** Starts the application at login on Windows, which starts what its registry lists under the person's `Run` key. */
export function createWindowsLoginItem(
  name: string,
  command: readonly string[],
  run: typeof runProgram = runProgram,
): LoginItem {
  const registry = (...args: string[]) => run('reg.exe', args, { timeoutMs: 5_000 });
  const failed = (message: string) => ({ ok: false, code: 'failed', message }) as const;

  async function read(): Promise<Outcome<LoginItemState>> {
    const [item, approval] = await Promise.all(
      [RUN, APPROVED].map((key) => registry('query', key, '/v', name)),
    );
    // It ends with 1 when there is no such value.
    const unread = [item, approval].find((end) => end?.exitCode !== 0 && end?.exitCode !== 1);
    if (unread) return failed(unread.complaint);
    const registered = item?.exitCode === 0;
    // An odd first byte says no.
    const isSwitchedOff = /REG_BINARY\s+[0-9a-f][13579bdf]/i.test(approval?.output ?? '');
    return { ok: true, value: { registered, enabled: registered && !isSwitchedOff, needsApproval: false } };
  }

  async function set(enabled: boolean) {
    const line = command.map((word) => `"${word}"`).join(' ');
    const change = enabled
      ? await registry('add', RUN, '/v', name, '/t', 'REG_SZ', '/d', line, '/f')
      : await registry('delete', RUN, '/v', name, '/f');
    // Without a note there the system starts it.
    await registry('delete', APPROVED, '/v', name, '/f');
    const isDone = change.exitCode === 0 || (!enabled && change.exitCode === 1);
    return isDone ? ({ ok: true } as const) : failed(change.complaint);
  }

  return Object.freeze({ read, set });
}
