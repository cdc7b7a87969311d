/** Tells this window, and through the host all others, that what is connected has changed. */
export function broadcastConnectionsChanged(): void {
  window.dispatchEvent(new Event('orvan:connections-changed'));
  window.orvanBrowser?.notifyConnectionsChanged?.().catch(() => undefined);
}
