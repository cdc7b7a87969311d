import type { Failure, FailureCode, ShellError } from '../types/outcome.ts';

export function shellError(code: FailureCode, message: string): ShellError {
  return Object.assign(new Error(message), { code });
}

export function unsupported(message: string): Failure {
  return { ok: false, code: 'unsupported', message };
}

/** Whatever was asked of it last, it is the person who reads this. */
export function engineGone(): ShellError {
  return shellError('gone', 'The browser that draws the windows is not running.');
}

export function hasCode(error: unknown, code: FailureCode): boolean {
  return error instanceof Error && 'code' in error && error.code === code;
}

/** Sending to a page that just went away is no failure. */
export function ignoreGone(error: unknown): void {
  if (!hasCode(error, 'gone') && !hasCode(error, 'failed')) throw error;
}
