import { isOneOf, membersOf, textOf } from './checks.ts';
import type { SecureStorageRecoveryAction } from './processes/credentials.ts';

export type CodedError<Code extends string = string> = Error & { code: Code };

/** An ordinary error that callers tell apart by its code, not by its words. */
export function codedError<Code extends string, Fields extends object = object>(
  code: Code,
  message: string,
  fields?: Fields & { cause?: unknown },
): CodedError<Code> & Fields {
  const { cause, ...own } = fields ?? ({} as { cause?: unknown });
  const error = new Error(message, cause === undefined ? undefined : { cause });
  return Object.assign(error, own as Fields, { code });
}

/** What an error of any layer may say about itself. What is of another kind than here counts as missing. */
export interface FailureFacts {
  readonly name: string;
  readonly code: string;
  readonly message: string;
  /** Of the HTTP reply that told of the failure. */
  readonly status: number | undefined;
  readonly retryable: boolean | undefined;
  /** False: only the person may start another try. */
  readonly automaticRetryAllowed: boolean | undefined;
  readonly retryAfterSeconds: number | undefined;
  /** Whose allowance is used up. */
  readonly scope: string | undefined;
  readonly secureStorageRecoveryAction: SecureStorageRecoveryAction | undefined;
}

const RECOVERY_ACTIONS: readonly SecureStorageRecoveryAction[] = ['restart', 'retry'];

/**
 * What an error says about itself; anything may have been thrown. What only one area writes on its errors, it reads and
 * checks with `membersOf`.
 */
export function failureFacts(error: unknown): FailureFacts {
  const members = membersOf(error);
  const { name, status, statusCode, retryable, automaticRetryAllowed, scope } = members;
  const action = members.secureStorageRecoveryAction;
  return {
    name: textOf(name),
    code: errorCode(error),
    message: errorMessage(error),
    status: numberIn(status ?? statusCode),
    retryable: typeof retryable === 'boolean' ? retryable : undefined,
    automaticRetryAllowed: typeof automaticRetryAllowed === 'boolean' ? automaticRetryAllowed : undefined,
    retryAfterSeconds: numberIn(members.retryAfterSeconds),
    scope: typeof scope === 'string' ? scope : undefined,
    secureStorageRecoveryAction: isOneOf(action, RECOVERY_ACTIONS) ? action : undefined,
  };
}

/** A number on an error, which some layers write as text. */
function numberIn(value: unknown): number | undefined {
  const isWritten = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '');
  return isWritten && Number.isFinite(Number(value)) ? Number(value) : undefined;
}

/** The code an error carries, else the empty text; the engine's own errors say 0 for none. */
export function errorCode(error: unknown): string {
  return textOf((error as Partial<CodedError> | null | undefined)?.code || '');
}

export function errorMessage(error: unknown): string {
  return textOf((error as Partial<Error> | null | undefined)?.message);
}
