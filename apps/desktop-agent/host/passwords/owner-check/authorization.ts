// Asks the system whether the person at the device is its owner. The question is put by a helper program.
import { execFile } from 'node:child_process';

import { normalizePasswordOrigin } from '../records.ts';

/** What the person is about to allow. Without one: access to their passwords in general. */
export interface OwnerRequest {
  readonly kind: 'fill' | 'login' | 'autofill';
  readonly origin: string;
}

/**
 * Has the owner of the device confirm that it is them. True only when they did; it never fails. One question at a time:
 * whoever asks during another's gets a no at once.
 */
export type AuthorizeOwner = (request?: OwnerRequest) => Promise<boolean>;

/** How a check ended, for the log. */
export interface AuthorizationDiagnostic {
  readonly outcome:
    | 'authorized'
    | 'native_exit'
    | 'unexpected_output'
    | 'timed_out'
    | 'helper_unavailable'
    | 'unsupported_platform'
    | 'already_pending'
    | 'invalid_request'
    | 'window_unavailable';
  readonly code?: number;
  readonly osCode?: number;
}

export interface HelperError {
  readonly code?: unknown;
  readonly killed?: boolean | undefined;
  readonly signal?: unknown;
}

/** Runs a helper to its end, in the manner of `execFile`. It says yes by ending well with "authorized" as its output. */
export type RunHelper = (
  program: string,
  args: readonly string[],
  limits: typeof HELPER_LIMITS,
  ended: (error: HelperError | null, stdout: string, stderr: string) => void,
) => void;

const HELPER_LIMITS = Object.freeze({ timeout: 120_000, maxBuffer: 1_024, windowsHide: true });

const REASONS: Readonly<Record<OwnerRequest['kind'], (host: string) => string>> = {
  fill: (host) => `fill your saved password on ${host}`,
  login: (host) => `sign in to ${host} with your saved password`,
  autofill: (host) => `fill saved payment or identity details on ${host}`,
};

export function createPasswordAuthorization(options: {
  readonly helperPath: string;
  readonly platform?: NodeJS.Platform;
  readonly run?: RunHelper;
  /** On Windows: the native handle of the window that the system's question belongs to. */
  readonly getWindowHandle?: () => Uint8Array | undefined;
  readonly onDiagnostic?: (diagnostic: AuthorizationDiagnostic) => void;
}): AuthorizeOwner {
  const { helperPath, platform = process.platform, run = runProgram, onDiagnostic = () => {} } = options;
  let pending = false;

  function refuse(outcome: AuthorizationDiagnostic['outcome']): false {
    onDiagnostic({ outcome });
    return false;
  }

  return async (request) => {
    if (!['darwin', 'win32', 'linux'].includes(platform)) return refuse('unsupported_platform');
    if (pending) return refuse('already_pending');
    const reason = reasonOf(request);
    if (!reason) return refuse('invalid_request');
    const window = platform === 'win32' ? handleText(options.getWindowHandle) : '';
    if (window === undefined) return refuse('window_unavailable');

    const args = [...(window ? [window] : []), '--reason', reason];
    pending = true;
    try {
      const diagnostic = await new Promise<AuthorizationDiagnostic>((resolve) => {
        run(helperPath, args, HELPER_LIMITS, (error, stdout, stderr) =>
          resolve(authorizationDiagnostic(platform, error, stdout, stderr)),
        );
      }).catch(() => ({ outcome: 'helper_unavailable' as const }));
      onDiagnostic(diagnostic);
      return diagnostic.outcome === 'authorized';
    } finally {
      pending = false;
    }
  };
}

export function authorizationDiagnostic(
  platform: NodeJS.Platform,
  error: HelperError | null,
  stdout: string,
  stderr: string,
): AuthorizationDiagnostic {
  if (!error && stdout.trim() === 'authorized') return { outcome: 'authorized' };
  if (platform === 'win32' && Number.isInteger(error?.code)) {
    const osCode = Number(
      /^orvan_password_authorization:logon:(\d{1,10})\s*$/.exec(stderr)?.[1] ?? Number.NaN,
    );
    return {
      outcome: 'native_exit',
      code: Number(error?.code),
      ...(Number.isSafeInteger(osCode) && { osCode }),
    };
  }
  if (!error) return { outcome: 'unexpected_output' };
  return { outcome: error.killed || error.signal ? 'timed_out' : 'helper_unavailable' };
}

/** Undefined when the request names no site as it should. */
function reasonOf(request: OwnerRequest | undefined): string | undefined {
  const reasonFor = request && Object.hasOwn(REASONS, request.kind) && REASONS[request.kind];
  if (!reasonFor) return 'access your saved passwords';
  const { origin } = request;
  return normalizePasswordOrigin(origin) === origin ? reasonFor(new URL(origin).host) : undefined;
}

function handleText(getWindowHandle: (() => Uint8Array | undefined) | undefined): string | undefined {
  try {
    const bytes = getWindowHandle?.();
    if (bytes?.length !== 4 && bytes?.length !== 8) return undefined;
    const handle = BigInt(`0x${Buffer.from(bytes).reverse().toString('hex')}`);
    return handle === 0n ? undefined : handle.toString(16);
  } catch {
    return undefined;
  }
}

const runProgram: RunHelper = (program, args, limits, ended) =>
  void execFile(program, args, { ...limits, encoding: 'utf8' }, ended);
