// How the screens of one window tell each other of a server's state, and all windows that connections have changed.
import { isOneOf } from '#shared/checks.ts';
import type { ServerKey, ShownConnection } from '../../contracts/integrations/connecting.ts';
import { onPageEvent, sendPageEvent } from '../../page/utilities/page-events.ts';
import { broadcastConnectionsChanged } from './connections-changed.ts';

export function keyOf({ origin, serverId }: ServerKey): string {
  return JSON.stringify([origin, serverId]);
}

export function announceConnection({ origin, serverId }: ServerKey, connection: ShownConnection): void {
  sendPageEvent('mcp-connection-state', { origin, serverId, connection });
}

/** A status with the code that the user has yet to type, which later ones don't repeat. */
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
    window.orvanBrowser?.onConnectionsChanged?.(() => sendPageEvent('connections-changed')),
    onPageEvent('mcp-connected', broadcastConnectionsChanged),
    onPageEvent('api-connection-state', broadcastConnectionsChanged),
    onPageEvent('mcp-connection-state', (news) => {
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
