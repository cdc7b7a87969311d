interface ListenerRequest {
  readonly headers: Readonly<Partial<Record<string, string | string[]>>>;
  readonly socket: { readonly localPort?: number | undefined };
}

/**
 * Whether a server of ours on the loopback interface may answer a request. Any website can make a browser send one:
 * under a name of its own that it points at this computer, which shows in `Host`, or from its page, which shows in
 * `Origin`, or for pictures and scripts in `Sec-Fetch-Site`. `otherHosts` are further names of the server.
 */
export function isForOwnListener(
  { headers, socket }: ListenerRequest,
  otherHosts: readonly string[] = [],
): boolean {
  const { host = '', origin } = headers;
  if (headers['sec-fetch-site'] === 'cross-site' && headers['sec-fetch-mode'] === 'no-cors') return false;
  const isOwnHost = host === `127.0.0.1:${socket.localPort}` || otherHosts.includes(String(host));
  return isOwnHost && (origin === undefined || origin === `http://${host}`);
}

/** The address of the local hosted service ends in this and a secret. */
export const RUN_SECRET_PREFIX = '/run-';

/** Whether an address leads to the hosted service that the host started itself. */
export function isLocalHostedService(address: string): boolean {
  const url = URL.parse(address);
  return (
    url?.protocol === 'http:' && url.hostname === '127.0.0.1' && url.pathname.startsWith(RUN_SECRET_PREFIX)
  );
}
