// What the parts of one window's page tell each other without knowing who listens.
import type { ConnectedAppRecord } from '#shared/providers/connected-apps.ts';
import type { SiteApi } from '#shared/providers/site-access.ts';
import type { PageListEntry } from '#shared/tabs/pages.ts';
import type { ServerKey, ShownConnection } from '../../contracts/integrations/connecting.ts';

/** Each event with what it brings; `undefined` for nothing. */
export interface PageEvents {
  'account-access-restored': undefined;
  'account-changed': undefined;
  'api-connection-state': Pick<SiteApi, 'origin' | 'id' | 'credentialStatus'>;
  /** The person wants to write in Ask. A panel in a page of its own needs the host for that. */
  'ask-composer-wanted': undefined;
  'beta-features-changed': undefined;
  'connection-setup': Pick<ConnectedAppRecord, 'id' | 'reconnect'>;
  'connections-changed': undefined;
  'domain-thread-history-updated': undefined;
  'mcp-connected': undefined;
  'mcp-connection-state': ConnectionNews;
  /** The tools and connections that the site beside the chat offers have changed. */
  'mcp-context-change': undefined;
  'mcp-refresh': undefined;
  'minimized-tabs-updated': { readonly pages: readonly PageListEntry[] };
}

export interface ConnectionNews extends ServerKey {
  readonly connection: ShownConnection;
}

export function sendPageEvent<Name extends keyof PageEvents>(
  name: Name,
  ...[detail]: PageEvents[Name] extends undefined ? [] : [detail: PageEvents[Name]]
): void {
  window.dispatchEvent(new CustomEvent(`orvan:${name}`, { detail }));
}

/** Gives what ends the listening; so does the signal. */
export function onPageEvent<Name extends keyof PageEvents>(
  name: Name,
  hear: (detail: PageEvents[Name]) => unknown,
  options?: { readonly signal: AbortSignal },
): () => void {
  const listener = (event: Event) => void hear((event as CustomEvent<PageEvents[Name]>).detail);
  window.addEventListener(`orvan:${name}`, listener, options);
  return () => window.removeEventListener(`orvan:${name}`, listener);
}
