import { sendPageEvent } from '../../page/utilities/page-events.ts';

/** Tells this window, and through the host all others, that what is connected has changed. */
export function broadcastConnectionsChanged(): void {
  sendPageEvent('connections-changed');
  window.orvanBrowser?.notifyConnectionsChanged?.().catch(() => undefined);
}
