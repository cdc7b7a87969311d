interface ListenerRequest {
  readonly headers: { readonly host?: string | undefined; readonly origin?: string | undefined };
  readonly socket: { readonly localPort?: number | undefined };
}

/**
 * Whether a server of ours on the loopback interface may answer a request. Any website can make a browser send one:
 * under a name of its own that it points at this computer, which shows in `Host`, or from its page, which shows in
 * `Origin`. `otherHosts` are further names of the server.
 */
export function isForOwnListener(
  { headers, socket }: ListenerRequest,
  otherHosts: readonly string[] = [],
): boolean {
  const { host = '', origin } = headers;
  const isOwnHost = host === `127.0.0.1:${socket.localPort}` || otherHosts.includes(host);
  return isOwnHost && (origin === undefined || origin === `http://${host}`);
}

/** The address of the local hosted service ends in this and a secret, which is new at every start, like its port. */
export const RUN_SECRET_PREFIX = '/run-';
