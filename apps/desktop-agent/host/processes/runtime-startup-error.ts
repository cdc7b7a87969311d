import { type CodedError, codedError } from '#shared/coded-error.ts';
import type { RuntimeExit } from './observe-runtime-exit.ts';

const REASONS: readonly (readonly [sign: RegExp, reason: string])[] = [
  [/EADDRINUSE/i, 'The selected local port was already in use.'],
  [/ERR_MODULE_NOT_FOUND|Cannot find (?:module|package)/i, 'A required runtime module could not be loaded.'],
  [/EACCES|EPERM|permission denied/i, 'The operating system denied required file or network access.'],
  [/SyntaxError/i, 'The packaged runtime contains invalid program code.'],
];

/** The end of what a starting runtime complained about. */
export function appendStartupStderr(tail: string, chunk: string, limit = 8 * 1024): string {
  return (tail + chunk).slice(-Math.max(256, limit));
}

export function localRuntimeStartupError(
  productName: string,
  stage: string,
  { code, signal }: Pick<RuntimeExit, 'code' | 'signal'>,
  stderr: string,
): CodedError<'LOCAL_RUNTIME_STARTUP_EXIT'> {
  const end = signal
    ? `signal ${signal.slice(0, 24)}`
    : `exit code ${Number.isInteger(code) ? code : 'unknown'}`;
  const where = stage.slice(0, 60) || 'unknown';
  const sentence = `${productName}'s local runtime exited during startup at ${where} (${end}).`;
  const reason = REASONS.find(([sign]) => sign.test(stderr))?.[1];
  return codedError('LOCAL_RUNTIME_STARTUP_EXIT', reason ? `${sentence} ${reason}` : sentence);
}

/**
 * Whether a failed start is worth another try: another program may have taken the port in between. That does not happen
 * twice in a row.
 */
export function shouldRetryLocalRuntimeStartup(
  attempt: number,
  exit: RuntimeExit | undefined,
  quitting: boolean,
): boolean {
  return attempt === 0 && exit !== undefined && !quitting;
}
