import { codedError, errorCode } from '#shared/coded-error.ts';
import { requestCancelledError } from './request-cancellation.ts';

/** The error of a wait for a lock whose signal has aborted. */
export function browserLockCancellationError({ reason }: AbortSignal): Error {
  const code = errorCode(reason);
  if (code === 'REQUEST_CANCELLED') return reason;
  if (reason?.name === 'TimeoutError' || code === 'TIMEOUT') {
    return codedError('BROWSER_OPERATION_TIMEOUT', 'The browser operation lock timed out.', {
      cause: reason,
    });
  }
  return requestCancelledError(reason);
}
