import type { Failure, FailureCode, ShellError } from '../types/outcome.ts';

export function shellError(code: FailureCode, message: string): ShellError {
  return Object.assign(new Error(message), { code });
}

export function unsupported(message: string): Failure {
  return { ok: false, code: 'unsupported', message };
}

/** The error when the engine has ended. Whatever was asked of it last, it is the person who reads this. */
export function engineGone(): ShellError {
  return shellError('gone', 'The browser that draws the windows is not running.');
}

export function hasCode(error: unknown, code: FailureCode): boolean {
  return error instanceof Error && 'code' in error && error.code === code;
}

/** Passes on every error but that of a page which just went away: sending to one is no failure. */
export function ignoreGone(error: unknown): void {
  if (!hasCode(error, 'gone') && !hasCode(error, 'failed')) throw error;
}
