import { listOf, membersOf } from '#shared/checks.ts';

/**
 * Whether a request failed before there was a connection, so that the server got nothing of it. It tells that only of
 * the last address: what follows redirects may have done its work at an earlier one.
 */
export function neverConnected(error: unknown): boolean {
  const { syscall, code, errors, cause } = membersOf(error);
  // A name may stand for several addresses.
  const attempts = listOf(errors);
  return (
    syscall === 'connect' ||
    syscall === 'getaddrinfo' ||
    code === 'UND_ERR_CONNECT_TIMEOUT' ||
    (attempts.length > 0 && attempts.every(neverConnected)) ||
    (cause !== undefined && neverConnected(cause))
  );
}
