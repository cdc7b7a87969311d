import { expect, test } from 'vitest';

import { findRenamedStores } from './kept-names.ts';

test('a store whose name was changed is told of under both names', () => {
  const sources = new Map([
    ['apps/desktop-agent/src/notes/notes.ts', "join(rootDir, 'data', 'notes'); join(folder, 'note.json');"],
    ['apps/desktop-agent/src/notes/notes.test.ts', "join(folder, 'notes.json');"],
    ['apps/desktop-agent/renderer/bundle/notes/notes.ts', "localStorage.getItem('orvan.noteWidth');"],
  ]);
  expect(findRenamedStores(sources, new Set(['notes', 'notes.json', 'orvan.noteWidth']))).toEqual([
    'apps/desktop-agent/src/notes/notes.ts stores "note.json". If that is new: KEPT_NAMES.',
    'Nobody reads "notes.json" any more: what people have there would be gone.',
  ]);
});
