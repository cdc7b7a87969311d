// How the screens of one window tell each other of a server's state, and all windows that connections have changed.
import { isOneOf } from '#shared/checks.ts';
import type { ServerKey, ShownConnection } from '../../contracts/integrations/connecting.ts';
import { broadcastConnectionsChanged } from './connections-changed.ts';

export interface ConnectionNews extends ServerKey {
  readonly connection: ShownConnection;
}

const STATE_EVENT = 'orvan:mcp-connection-state';

export function keyOf({ origin, serverId }: ServerKey): string {
  return JSON.stringify([origin, serverId]);
}

export function announceConnection({ origin, serverId }: ServerKey, connection: ShownConnection): void {
  window.dispatchEvent(new CustomEvent(STATE_EVENT, { detail: { origin, serverId, connection } }));
}

/** Gives what ends the listening. */
export function listen<Detail>(name: string, hear: (detail: Detail) => unknown): () => void {
  const listener = (event: Event) => void hear((event as CustomEvent<Detail>).detail);
  window.addEventListener(name, listener);
  return () => window.removeEventListener(name, listener);
}

export const onConnectionState = (hear: (news: ConnectionNews) => unknown) => listen(STATE_EVENT, hear);

/** A later status doesn't repeat the code that the user has yet to type. */
export function withUserCode(
  next: ShownConnection,
  before?: Pick<ShownConnection, 'userCode'>,
): ShownConnection {
  const isKept = next.state === 'awaiting_login' && !next.userCode && before?.userCode;
  return isKept ? { ...next, userCode: before.userCode } : next;
}

/** Joins this window to the others. Gives what parts them again. */
export function shareConnectionChanges(): () => void {
  const states = new Map<string, string>();
  const endings = [
    window.orvanBrowser?.onConnectionsChanged?.(() =>
      window.dispatchEvent(new Event('orvan:connections-changed')),
    ),
    listen('orvan:mcp-connected', broadcastConnectionsChanged),
    listen('orvan:api-connection-state', broadcastConnectionsChanged),
    onConnectionState((news) => {
      const { state } = news.connection;
      const before = states.get(keyOf(news)) ?? state;
      states.set(keyOf(news), state);
      if (before !== state && isOneOf(state, ['connected', 'available', 'disconnected']))
        broadcastConnectionsChanged();
    }),
  ];
  return () => {
    for (const end of endings) end?.();
  };
}
