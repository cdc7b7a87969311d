// The apps whose access was removed, kept only so that they can be offered for reconnecting.
import * as v from 'valibot';

import type { ConnectedAppRecord } from '#shared/providers/connected-apps.ts';
import { parseSecureUrl } from '#shared/web/web-url.ts';
import { openKeyedStore } from '../keyed-store.ts';

const INVALID = 'Invalid disconnected app history.';

const Text = v.pipe(v.string(), v.nonEmpty());
const Address = v.pipe(
  v.string(),
  v.check((address) => parseSecureUrl(address) !== null),
);
const MaybeText = v.nullish(v.string(), null);
const Flag = v.fallback(v.boolean(), false);

const HistoryRecord = v.object({
  id: Text,
  type: v.picklist(['mcp', 'provider', 'api', 'wordpress', 'workspace', 'credential']),
  connectionId: Text,
  name: Text,
  accountLabel: MaybeText,
  origin: MaybeText,
  appId: Text,
  preferredReconnect: Flag,
  requiresProviderConfiguration: Flag,
  reconnect: v.variant('kind', [
    v.object({ kind: v.literal('mcp'), origin: Address, serverId: Text, endpoint: v.optional(Address) }),
    v.object({
      kind: v.literal('api'),
      id: Text,
      origin: Address,
      label: Text,
      baseUrl: Address,
      pathPrefixes: v.pipe(v.array(Text), v.minLength(1)),
    }),
    v.object({
      kind: v.literal('setup'),
      target: v.picklist(['tools', 'wordpress', 'workspace', 'jira']),
      hosting: v.optional(v.string()),
      label: v.optional(v.string()),
      siteUrl: v.nullish(v.string()),
      siteId: v.nullish(v.string()),
    }),
  ]),
});

/** What is remembered of a disconnected app: only the fields that manage a connection. */
export function historyRecord(record: unknown): ConnectedAppRecord {
  const { success, output } = v.safeParse(HistoryRecord, record);
  if (!success) throw new Error(INVALID);
  return { ...output, status: 'disconnected', connectionState: 'available' };
}

export function createDisconnectedApps(rootDir: string) {
  const store = openKeyedStore<unknown>(rootDir, 'disconnected-apps.local.json', {
    invalid: INVALID,
    holds: null,
  });
  return Object.freeze({
    disconnectedApps: async () =>
      Object.values(await store.all())
        .filter((record) => v.is(HistoryRecord, record))
        .map(historyRecord),
    rememberDisconnectedApp: (record: ConnectedAppRecord) => store.update(record.id, () => record),
    forgetDisconnectedApp: (id: string) => store.update(id, () => undefined),
  });
}
