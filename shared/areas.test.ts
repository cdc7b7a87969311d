import { expect, test } from 'vitest';

import { type AreaSet, createAreaSet, joinTables } from './areas.ts';

function areasNeeding(needs: Record<string, string[]>) {
  const made: string[] = [];
  const areas: AreaSet<string, { name: string }> = createAreaSet(Object.keys(needs), (name) => {
    for (const other of needs[name] ?? []) areas.get(other);
    made.push(name);
    return { name };
  });
  return { areas, made };
}

test('an area that another needs is made first, and only once', () => {
  const { areas, made } = areasNeeding({ tabs: ['windows'], voice: ['windows'], windows: [] });
  expect(areas.all().map(({ name }) => name)).toEqual(['tabs', 'voice', 'windows']);
  expect(made).toEqual(['windows', 'tabs', 'voice']);
});

test('names the areas that need each other to be made', () => {
  const { areas } = areasNeeding({ voice: ['tabs'], tabs: ['windows'], windows: ['tabs'] });
  expect(areas.all).toThrow('(tabs → windows → tabs)');
});

test("no area silently takes another one's place in a table", () => {
  expect(joinTables([{ a: 1 }, undefined, { b: 2 }])).toEqual({ a: 1, b: 2 });
  expect(() => joinTables([{ a: 1 }, { a: 2 }])).toThrow('Two areas bring "a".');
});
