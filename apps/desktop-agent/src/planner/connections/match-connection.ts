import type { ConnectedApp } from '#shared/ai/facts/told.ts';
import { textOf } from '#shared/checks.ts';
import { providerIdentity } from '#shared/policy/execution-policy.ts';
import { siteNameIn } from '#shared/providers/namesakes.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';

/** The one connection that the planner chose, if it was sure. */
export function selectedConnectedMcp(
  connections: readonly ConnectedApp[],
  selection: PlannedTurn['provider_selection'] | null,
): ConnectedApp | null {
  if (selection?.confidence !== 'exact') return null;
  const id = textOf(selection.connection_id).trim();
  const label = nameKey(selection.provider_label);
  if (id) return onlyOne(connections.filter((connection) => connection.id === id));
  return label
    ? onlyOne(connections.filter((connection) => namesOf(connection).map(nameKey).includes(label)))
    : null;
}

/** The one connection that belongs to the service, else the one that the message mentions. */
export function matchingConnectedMcp(
  connections: readonly ConnectedApp[],
  { service = '', message = '' }: { readonly service?: string; readonly message?: string },
): ConnectedApp | null {
  // Somebody's mail address names the domain of their company, not its app.
  const words = new Set(wordsOf(message.replace(/[^\s@]+@\S+/g, ' ')));
  return (
    onlyOne(connections.filter(({ label }) => nameKey(label) === nameKey(service))) ??
    // Two apps of one website both answer to its name, and one of them may be called so.
    onlyOne(
      connections.filter(({ id, label, domain }) =>
        isConnectionOf({ id, label, aliases: [siteNameIn({ label, domain })] }, service),
      ),
    ) ??
    onlyOne(connections.filter((connection) => isConnectionOf(connection, service))) ??
    onlyOne(connections.filter((connection) => isMentioned(connection, words)))
  );
}

export function isConnectionOf(connection: ConnectedApp, service: string): boolean {
  const identity = providerIdentity(service);
  return (
    identity !== '' &&
    [connection.id, ...namesOf(connection)].some((name) => providerIdentity(name) === identity)
  );
}

function isMentioned(connection: ConnectedApp, words: ReadonlySet<string>): boolean {
  return namesOf(connection)
    .map(wordsOf)
    .some((name) => name.length > 0 && name.every((word) => words.has(word)));
}

function namesOf({ label, domain, aliases = [] }: ConnectedApp): string[] {
  return [label, domain, ...aliases].filter((name) => typeof name === 'string');
}

function onlyOne<Item>(items: readonly Item[]): Item | null {
  return items.length === 1 ? (items[0] ?? null) : null;
}

const nameKey = (name: unknown) => textOf(name).trim().toLowerCase();
const wordsOf = (text: string) => text.toLowerCase().match(/[a-z0-9]+/g) ?? [];
