// What was typed into a connection's form, so that a card that is drawn anew shows it again. Secrets are never kept.
import { useState } from 'preact/hooks';
import { membersOf, type Unread } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { TurnOwner } from '#shared/turns/execution.ts';

const KEY = 'orvan.connectionSetupDraft.v1:';
const LIFETIME_MS = 24 * 60 * 60 * 1000;
const MOST_IN_MEMORY = 64;
const LONGEST_VALUE = 2048;

type Fields = Readonly<Record<string, string>>;

interface KeptDraft {
  readonly updatedAt: number;
  readonly fields: Fields;
}

/** Drafts for a window whose storage can't be reached. */
const memory = new Map<string, string>();

/** The key under which a turn's draft is kept. Undefined for what belongs to no turn, which is not kept. */
export function taskTurnDedupeKey(
  kind: string,
  group: string,
  owner: Partial<TurnOwner>,
): string | undefined {
  const { taskId, turnId } = owner;
  return taskId && turnId ? JSON.stringify([kind, taskId, turnId, group]) : undefined;
}

const connectionSetupDraft = Object.freeze({
  load<Known extends Fields>(scope: string | undefined, defaults: Known): Known {
    if (!scope) return defaults;
    const { updatedAt, fields } = membersOf(parseJson(read(scope) ?? '') as Unread<KeptDraft>);
    const isFresh = typeof updatedAt === 'number' && Date.now() - updatedAt <= LIFETIME_MS;
    return isFresh ? known(defaults, membersOf(fields)) : defaults;
  },

  save<Known extends Fields>(scope: string | undefined, defaults: Known, values: Fields): Known {
    const fields = known(defaults, values);
    if (!scope) return fields;
    const text = JSON.stringify({ updatedAt: Date.now(), fields } satisfies KeptDraft);
    memory.delete(scope);
    memory.set(scope, text);
    for (const oldest of [...memory.keys()].slice(0, -MOST_IN_MEMORY)) memory.delete(oldest);
    inStorage((storage) => storage.setItem(KEY + scope, text));
    return fields;
  },

  clear(scope: string | undefined): void {
    if (!scope) return;
    memory.delete(scope);
    inStorage((storage) => storage.removeItem(KEY + scope));
  },
});

export function useConnectionSetupDraft<Known extends Fields>(scope: string | undefined, defaults: Known) {
  const [state, setState] = useState({ scope, values: connectionSetupDraft.load(scope, defaults) });
  const values = state.scope === scope ? state.values : connectionSetupDraft.load(scope, defaults);
  return {
    values,
    update(change: Partial<Known>) {
      // Several fields may change before the form is drawn again.
      setState((shown) => {
        const before = scope ? connectionSetupDraft.load(scope, defaults) : shown.values;
        const next = { ...before, ...change } as Fields;
        return { scope, values: connectionSetupDraft.save(scope, defaults, next) };
      });
    },
    clear() {
      connectionSetupDraft.clear(scope);
      setState({ scope, values: defaults });
    },
  };
}

function known<Known extends Fields>(defaults: Known, given: Readonly<Record<string, unknown>>): Known {
  const entries = Object.entries(defaults).map(([name, otherwise]) => {
    const value = given[name];
    return [name, typeof value === 'string' && value.length <= LONGEST_VALUE ? value : otherwise];
  });
  return Object.fromEntries(entries);
}

const read = (scope: string) => inStorage((storage) => storage.getItem(KEY + scope)) ?? memory.get(scope);

function inStorage<Result>(work: (storage: Storage) => Result): Result | undefined {
  try {
    return work(window.sessionStorage);
  } catch {
    return undefined;
  }
}
