/** Tells every screen that shows connections that one has changed. */
export function broadcastConnectionsChanged(): void {
  window.dispatchEvent(new Event('orvan:connections-changed'));
}
