import { codedError } from '#shared/coded-error.ts';

/**
 * The error when a caller asked for something that cannot be: an id that is none, a record without what it needs. The
 * request gate answers with this status and message, so the message must be fit to show.
 */
export function invalidRequest(message: string, status = 400) {
  return codedError('INVALID_REQUEST', message, { status });
}

export function requestTooLargeError() {
  return codedError('REQUEST_TOO_LARGE', 'Request body is too large.');
}
