import { isFilledText, membersOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { ApiGlobal } from '../../../contracts/globals/api.ts';

/** Where older versions kept the bindings. An entry stays until the runtime has the tab's. */
export const LEGACY_KEY = 'orvan.browserAssistantBindings.v1';

/** What the runtime has for a tab whose next question begins a conversation. No conversation has this id. */
const NEW_CHAT = 'new-chat';

const JSON_BODY = { 'content-type': 'application/json' };

export interface TabBindingSources {
  readonly api: Pick<ApiGlobal, 'json'>;
  readonly storage: Pick<Storage, 'getItem' | 'setItem'>;
  /** The runtime never hears of such a tab. */
  readonly isPrivate: (tabId: string) => boolean;
}

interface Binding {
  /** Empty while none is known. */
  conversationId: string;
  /** The user wanted none: neither the runtime nor the history is asked again. */
  isCleared?: boolean;
}

export type TabAssistantBindings = ReturnType<typeof createTabAssistantBindings>;

/** Which conversation each tab shows, as the runtime keeps it across restarts. No operation fails. */
export function createTabAssistantBindings({ api, storage, isPrivate }: TabBindingSources) {
  const legacy = readLegacy(storage);
  /** Every choice is a new record, by which a slower read learns that it was overtaken. */
  const bindings = new Map<string, Binding>();
  const writes = new Map<string, Promise<unknown>>();
  const loads = new Map<string, Promise<string>>();
  /** Of reopened tabs: under which id the runtime has what they showed. */
  const formerIds = new Map<string, string>();

  const route = (tabId: string) => `/api/tab-assistant-state/${encodeURIComponent(tabId)}` as const;
  const get = (tabId: string) => bindings.get(tabId)?.conversationId ?? legacy.get(tabId) ?? '';

  /** The writes of one tab reach the runtime in their order. Tells whether it took this one. */
  function queueWrite(tabId: string, write: () => Promise<unknown>): Promise<boolean> {
    if (isPrivate(tabId)) return Promise.resolve(false);
    const done = Promise.resolve(writes.get(tabId))
      .then(write)
      .then(
        () => true,
        () => false,
      );
    writes.set(tabId, done);
    return done.finally(() => writes.get(tabId) === done && writes.delete(tabId));
  }

  function dropLegacy(tabId: string): void {
    if (!legacy.delete(tabId)) return;
    try {
      storage.setItem(LEGACY_KEY, JSON.stringify(Object.fromEntries(legacy)));
    } catch {
      // The runtime's binding wins over it the next time.
    }
  }

  const post = (tabId: string, conversationId: string) =>
    queueWrite(tabId, () =>
      api.json(route(tabId), { method: 'POST', headers: JSON_BODY, body: { conversationId } }),
    );

  async function set(tabId: string, conversationId: string): Promise<void> {
    if (!tabId || !conversationId) return;
    bindings.set(tabId, { conversationId });
    if (await post(tabId, conversationId)) dropLegacy(tabId);
  }

  /** Leaves a tab without a conversation until one begins there, also after a restart. */
  async function startNew(tabId: string): Promise<void> {
    bindings.set(tabId, { conversationId: '', isCleared: true });
    dropLegacy(tabId);
    await post(tabId, NEW_CHAT);
  }

  /** Forgets a tab's conversation. With `allowRecovery` the tab may later take the latest one of its site. */
  async function remove(tabId: string, { allowRecovery = false } = {}): Promise<boolean> {
    if (!tabId) return false;
    bindings.set(tabId, { conversationId: '', isCleared: !allowRecovery });
    dropLegacy(tabId);
    return queueWrite(tabId, () =>
      api.json(route(tabId), { method: 'DELETE', headers: JSON_BODY, body: {} }),
    );
  }

  /** The tab's conversation: the one it is known to have, else what `findLatest` finds. Empty for none. */
  async function hydrate(tabId: string, findLatest: () => Promise<string | undefined>): Promise<string> {
    const known = bindings.get(tabId);
    if (known?.isCleared || known?.conversationId || isPrivate(tabId)) return get(tabId);
    const load =
      loads.get(tabId) ??
      read(tabId, findLatest)
        .catch(() => undefined)
        .then(() => get(tabId))
        .finally(() => loads.delete(tabId));
    loads.set(tabId, load);
    return load;
  }

  async function read(tabId: string, findLatest: () => Promise<string | undefined>): Promise<void> {
    const before = bindings.get(tabId);
    const isOvertaken = () => bindings.get(tabId) !== before;
    await writes.get(tabId);
    const { state } = await api.json(route(tabId));
    if (isOvertaken()) return;
    if (state) {
      const isCleared = state.conversationId === NEW_CHAT;
      bindings.set(tabId, { conversationId: isCleared ? '' : state.conversationId, isCleared });
      return dropLegacy(tabId);
    }
    const former = await readFormer(tabId);
    if (isOvertaken()) return;
    if (former === NEW_CHAT) return startNew(tabId);
    const found = legacy.get(tabId) ?? former ?? (await findLatest());
    if (found && !isOvertaken()) await set(tabId, found);
  }

  async function readFormer(tabId: string): Promise<string | undefined> {
    const formerId = formerIds.get(tabId);
    return formerId ? (await api.json(route(formerId))).state?.conversationId : undefined;
  }

  return Object.freeze({
    get,
    set,
    startNew,
    delete: remove,
    hydrate,
    /** Has a tab go on with what a closed one showed. */
    reopen: (tabId: string, formerId: string) => void formerIds.set(tabId, formerId),
  });
}

function readLegacy(storage: TabBindingSources['storage']): Map<string, string> {
  const entries = Object.entries(membersOf(parseJson(storage.getItem(LEGACY_KEY) ?? '{}')));
  return new Map(entries.flatMap(([tabId, id]) => (isFilledText(id) ? [[tabId, id] as const] : [])));
}
