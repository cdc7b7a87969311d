import type { ServerKey } from '../../contracts/integrations/connecting.ts';

/** The server of an app that the person has connected, or had. In the registry anybody may have one of its name. */
export async function knownServer(name: string): Promise<ServerKey | null> {
  const reply = await window.OrvanApi.json('/api/connected-apps').catch(() => null);
  const called = name.trim().toLowerCase();
  const records = (reply?.connections ?? []).filter((app) => app.name.toLowerCase() === called);
  const { reconnect } = records.find((app) => app.preferredReconnect) ?? records[0] ?? {};
  return reconnect?.kind === 'mcp' ? { origin: reconnect.origin, serverId: reconnect.serverId } : null;
}

/** How the sign-in to such an app stands: the app may be connected by now, or the link of an earlier one be too old. */
export async function currentSignIn(name: string) {
  const body = await knownServer(name);
  const path = '/api/mcp/connections/continue-authorization';
  return body && window.OrvanApi.json(path, { method: 'POST', body }).catch(() => null);
}
