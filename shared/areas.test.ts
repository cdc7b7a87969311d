import { expect, test } from 'vitest';

import { createAreas, joinTables } from './areas.ts';

function areasNeeding(needs: Record<string, string[]>) {
  const made: string[] = [];
  const entries = Object.entries(needs).map(([name, others]) => {
    function create(): { service: string } {
      const used = others.map((other) => areas[other]);
      made.push(name);
      return { service: [name, ...used].join(' on ') };
    }
    return [name, { create }] as const;
  });
  const { areas, allAreas } = createAreas(Object.fromEntries(entries), (entry) => entry.create());
  return { allAreas, made };
}

test('an area that another needs is made first, and only once', () => {
  const { allAreas, made } = areasNeeding({ tabs: ['windows'], voice: ['windows'], windows: [] });
  expect(allAreas().map(({ service }) => service)).toEqual([
    'tabs on windows',
    'voice on windows',
    'windows',
  ]);
  expect(made).toEqual(['windows', 'tabs', 'voice']);
});

test('names the areas that need each other to be made', () => {
  const { allAreas } = areasNeeding({ voice: ['tabs'], tabs: ['windows'], windows: ['tabs'] });
  expect(allAreas).toThrow('(tabs → windows → tabs)');
});

test("no area silently takes another one's place in a table", () => {
  expect(joinTables([{ a: 1 }, undefined, { b: 2 }])).toEqual({ a: 1, b: 2 });
  expect(() => joinTables([{ a: 1 }, { a: 2 }])).toThrow('Two areas bring "a".');
});
