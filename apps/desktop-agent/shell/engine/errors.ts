import type { FailureCode, ShellError } from '../types/outcome.ts';

export function shellError(code: FailureCode, message: string): ShellError {
  return Object.assign(new Error(message), { code });
}

export function hasCode(error: unknown, code: FailureCode): boolean {
  return error instanceof Error && 'code' in error && error.code === code;
}
