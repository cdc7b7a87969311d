/**
 * Why something did not happen.
 * - `unsupported`: this computer or the engine cannot do it at all; trying again is pointless
 * - `unavailable`: it exists here but does not answer now
 * - `denied`: the person or the system refused
 * - `cancelled`: the person changed their mind
 * - `timeout`: no answer in the time allowed
 * - `gone`: the window, view or frame no longer exists
 * - `failed`: anything else; the message says what
 */
export type FailureCode =
  'unsupported' | 'unavailable' | 'denied' | 'cancelled' | 'timeout' | 'gone' | 'failed';

export interface Failure {
  readonly ok: false;
  readonly code: FailureCode;
  readonly message: string;
}

/** Answer of an operation that not every computer can carry out. */
export type Done = { readonly ok: true } | Failure;

/** Answer of an operation that not every computer can carry out, with what it gives. */
export type Outcome<Value> = { readonly ok: true; readonly value: Value } | Failure;

/**
 * Operations that normally succeed fail with this error instead: the rejection reason is an `Error` that carries
 * a code. Everything asked of a window or view that is gone fails with `gone`, except closing it.
 */
export interface ShellError extends Error {
  readonly code: FailureCode;
}
