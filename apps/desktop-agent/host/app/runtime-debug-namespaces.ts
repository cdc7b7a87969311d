// The automation library's protocol trace prints other sites' response headers and cookies.
const PROTOCOL_TRACE = 'pw:protocol';

/** The host's `DEBUG` patterns for the runtime, without any that would switch the protocol trace on. */
export function runtimeDebugNamespaces(debug = ''): string {
  return debug
    .split(/[\s,]+/)
    .filter((pattern) => pattern !== '' && (pattern.startsWith('-') || !matchesTrace(pattern)))
    .join(',');
}

function matchesTrace(pattern: string): boolean {
  const literal = pattern.split('*').map(RegExp.escape);
  return new RegExp(`^${literal.join('.*')}$`).test(PROTOCOL_TRACE);
}
