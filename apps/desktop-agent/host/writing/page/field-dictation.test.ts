import { expect, test, vi } from 'vitest';

import type { Frame, PageView } from '#shell/types/index.ts';
import type { WritingSenderFacts } from '../contract.ts';
import { createFieldToolsDictation } from './field-dictation.ts';

const field = { tag: 'textarea' };
const request = { editorId: 'one', field, rect: { left: 0, top: 0, width: 10, height: 10 } };

/** A page that answers each command at once, and a voice that has been told `spoken`. */
function open(changes: Partial<WritingSenderFacts> = {}) {
  const facts = {
    profileId: 'ada',
    incognito: false,
    protectedDocument: false,
    topUrl: 'https://a.example/',
  };
  const world = { facts: { ...facts, ...changes }, presses: 1, available: true, pageTakes: true };
  const asked: object[] = [];
  const view = { id: 1, state: { closed: false }, pretendFocus: async () => () => {} } as unknown as PageView;
  const frame = {
    url: 'https://a.example/letter',
    detached: false,
    send(_: string, { id, editorId: _editor, ...command }: { id: string; editorId: string }) {
      asked.push(command);
      queueMicrotask(() => dictation.reply({ view, frame }, { id, result: { ok: world.pageTakes } }));
    },
  } as unknown as Frame;
  const startFieldDictation = vi.fn(
    async (_view: PageView, _area: object, _field: { insert(text: string): Promise<{ ok: boolean }> }) => ({
      ok: true,
    }),
  );
  const dictation = createFieldToolsDictation({
    context: () => world.facts,
    voice: () => ({ dictationAvailable: () => world.available, startFieldDictation }),
    inputGate: { consume: () => world.presses-- > 0 },
  });
  const insert = (text: string) => startFieldDictation.mock.calls[0]?.[2].insert(text);
  return { world, asked, sender: { view, frame }, dictation, startFieldDictation, insert };
}

test('one press dictates once, into the place that the page has pinned', async () => {
  const { world, asked, sender, dictation, startFieldDictation, insert } = open();
  expect(await dictation.open(sender, request)).toEqual({ ok: true });
  expect(await dictation.open(sender, request)).toEqual({ ok: false });
  expect(startFieldDictation).toHaveBeenCalledOnce();
  expect(await insert('Hello')).toEqual({ ok: true });
  expect(asked).toEqual([{ type: 'prepare' }, { type: 'insert', text: 'Hello' }]);

  // The text never follows the person into another profile.
  world.facts = { ...world.facts, profileId: 'grace' };
  expect(await insert('Again')).toMatchObject({ ok: false });
  expect(asked).toHaveLength(2);
});

test.each<[string, Partial<WritingSenderFacts>]>([
  ['a private tab', { incognito: true }],
  ['a page where somebody signs in', { protectedDocument: true }],
  ['a frame of another origin', { topUrl: 'https://b.example/' }],
])('nothing is dictated into %s', async (_, facts) => {
  const { world, sender, dictation } = open(facts);
  expect(dictation.available(sender, field)).toBe(false);
  expect(await dictation.open(sender, request)).toEqual({ ok: false });
  expect(world.presses).toBe(1);
});
