const NETWORK_CHANGED = -21;
const INTERNET_DISCONNECTED = -106;

/** Whether the engine's code for a failed load blames this machine's connection, and neither the site nor us. */
export function isBrowserConnectivityFailure(code: unknown): boolean {
  return code === NETWORK_CHANGED || code === INTERNET_DISCONNECTED;
}
