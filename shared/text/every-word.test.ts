import { expect, test } from 'vitest';

import { hasEveryWord } from './every-word.ts';

test.each([
  [
    'Anna’s Bakery – What’s new',
    ["anna's", 'annas bakery', "what's new", 'Anna’s', 'anna´s', 'bakery - what'],
  ],
  ["Grandma's pancakes", ['grandma’s', 'grandmas pan']],
  ['L’Équipe : l’actualité', ["l'equipe", 'equipe', "l'"]],
  ['Wi‑Fi setup', ['wi-fi']],
])('%s is found with the marks that keys have', (title, searches) => {
  for (const search of searches) expect(hasEveryWord(title, search), search).toBe(true);
  expect(hasEveryWord(title, "'")).toBe(false);
});
