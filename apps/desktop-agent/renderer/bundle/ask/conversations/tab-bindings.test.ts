import { expect, test } from 'vitest';
import { createTabAssistantBindings, LEGACY_KEY } from './tab-bindings.ts';

function open(runtime: Record<string, string>, legacy = '{}') {
  const calls: string[] = [];
  const stored = new Map([[LEGACY_KEY, legacy]]);
  async function json(path: string, { method = 'GET', body = { conversationId: '' } } = {}) {
    const tab = path.split('/').at(-1) ?? '';
    const conversationId = runtime[tab];
    calls.push(`${method} ${tab}`);
    // The first write is the slower one.
    await new Promise((resolve) => setTimeout(resolve, calls.length === 1 ? 20 : 0));
    if (method !== 'GET') runtime[tab] = body.conversationId;
    return { state: conversationId ? { conversationId } : null };
  }
  const bindings = createTabAssistantBindings({
    api: { json: json as never },
    storage: {
      getItem: (key) => stored.get(key) ?? null,
      setItem: (key, text) => void stored.set(key, text),
    },
    isPrivate: (tab) => tab === 'private',
  });
  return { bindings, calls, legacy: () => stored.get(LEGACY_KEY) };
}

const latest = async () => 'latest';

test('writes arrive in their order, and a slow read never undoes a newer choice', async () => {
  const runtime = { a: '', b: 'old' };
  const { bindings } = open(runtime);
  await Promise.all([bindings.set('a', 'one'), bindings.set('a', 'two')]);
  const [read] = await Promise.all([bindings.hydrate('b', latest), bindings.set('b', 'new')]);
  expect([runtime, read]).toEqual([{ a: 'two', b: 'new' }, 'new']);
});

test('a cleared tab stays empty, a forgotten one takes the latest chat, and a private one is never mentioned', async () => {
  const { bindings, calls } = open({ a: 'old', b: 'old' });
  await bindings.delete('a');
  await bindings.delete('b', { allowRecovery: true });
  await bindings.set('private', 'secret');
  const found = await Promise.all(['a', 'b', 'private'].map((tab) => bindings.hydrate(tab, latest)));
  expect(found).toEqual(['', 'latest', 'secret']);
  expect(calls).toEqual(['DELETE a', 'DELETE b', 'GET b', 'POST b']);
});

test('a tab in which a new chat was wanted takes no earlier one after a restart', async () => {
  const runtime = { a: 'old' };
  await open(runtime).bindings.startNew('a');
  const { bindings } = open(runtime);
  expect(await bindings.hydrate('a', latest)).toBe('');
  await bindings.set('a', 'begun');
  expect(await open(runtime).bindings.hydrate('a', latest)).toBe('begun');
});

test('a reopened tab goes on with what it showed, and not with the latest chat', async () => {
  const runtime: Record<string, string> = { a: 'own' };
  await open(runtime).bindings.startNew('b');
  const { bindings } = open(runtime);
  for (const tab of ['a', 'b', 'c', '']) bindings.reopen(`${tab} again`, tab);
  const shown = ['a again', 'b again', 'c again', ' again'].map((tab) => bindings.hydrate(tab, latest));
  expect(await Promise.all(shown)).toEqual(['own', '', 'latest', 'latest']);
});

test('what an older version kept moves to the runtime, whose own binding wins', async () => {
  const runtime = { b: 'kept' };
  const { bindings, legacy } = open(runtime, '{"a":"older","b":"older"}');
  expect([await bindings.hydrate('a', latest), await bindings.hydrate('b', latest)]).toEqual([
    'older',
    'kept',
  ]);
  expect([runtime, legacy()]).toEqual([{ a: 'older', b: 'kept' }, '{}']);
});
