import type { ServerKey } from '../../contracts/integrations/connecting.ts';

/** The server of an app that the person has connected, or had. In the registry anybody may have one of its name. */
export async function knownServer(name: string): Promise<ServerKey | null> {
  const reply = await window.OrvanApi.json('/api/connected-apps').catch(() => null);
  const called = name.trim().toLowerCase();
  const records = (reply?.connections ?? []).filter((app) => app.name.toLowerCase() === called);
  const { reconnect } = records.find((app) => app.preferredReconnect) ?? records[0] ?? {};
  return reconnect?.kind === 'mcp' ? { origin: reconnect.origin, serverId: reconnect.serverId } : null;
}

/**
 * The link that signs in to such an app now, as the one that an answer was given with may be too old. Null when the app is
 * connected by now.
 */
export async function currentSignIn(name: string | undefined, givenUrl: string): Promise<string | null> {
  const body = name ? await knownServer(name) : null;
  if (!body) return givenUrl;
  const path = '/api/mcp/connections/continue-authorization';
  const now = await window.OrvanApi.json(path, { method: 'POST', body }).catch(() => null);
  return now?.state === 'connected' ? null : (now?.authorizationUrl ?? givenUrl);
}
