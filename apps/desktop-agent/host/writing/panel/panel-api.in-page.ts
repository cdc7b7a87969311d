import type { WRITING_PANEL_NOTICES, WRITING_PANEL_REQUESTS } from '#shared/writing/panel.ts';
import type { PageConnection } from '#shell/types/index.ts';

/** Publishes `orvanWritingPanel` for the panel's page. Runs there as source text, before the page's own scripts. */
export function offerPanelApi(
  host: PageConnection,
  requests: typeof WRITING_PANEL_REQUESTS,
  notices: typeof WRITING_PANEL_NOTICES,
): void {
  const calls = Object.entries(requests).map(([name, channel]) => [
    name,
    (...args: unknown[]) => host.request(channel, ...args),
  ]);
  const subscriptions = Object.entries(notices).map(([name, channel]) => [
    `on${name.charAt(0).toUpperCase()}${name.slice(1)}`,
    (listener: (notice: unknown) => void) => host.on(channel, (notice) => listener(notice ?? {})),
  ]);
  const value = Object.freeze(Object.fromEntries([...calls, ...subscriptions]));
  Object.defineProperty(window, 'orvanWritingPanel', { value });
}
