import { expect, test } from 'vitest';

import { findUncalled } from './uncalled-rules.ts';

test('functions and host methods without a caller are told of unless they are listed, and so are listed ones that have one', () => {
  const sources = new Map([
    [
      'shared/bridge/host-methods.ts',
      `export const HOST_METHODS = {
  readNote: { channel: 'orvan-notes:read' },
  dropNote: { channel: 'orvan-notes:drop' },
  pinNote: { channel: 'orvan-notes:pin' },
};`,
    ],
    ['apps/desktop-agent/host/notes.ts', "table(HOST_METHODS); answer('dropNote');"],
    ['apps/desktop-agent/renderer/page/notes.ts', 'host.readNote?.();'],
    [
      'shared/notes/notes.ts',
      'export const openNote = 1;\nexport function closeNote() {}\nexport function moveNote() {}\nexport const copyNote = () => openNote;',
    ],
    ['shared/notes/old-notes.ts', '/** In place of closeNote. */\nexport const readOldNote = 1;'],
    ['shared/notes/notes.test.ts', 'closeNote(); export const aNote = 1;'],
  ]);
  const architecture =
    '## Not called yet\n\n- `openNote`, `moveNote`, `pinNote` and those of `notes/old-notes.ts`\n\n## Tests\n\n`copyNote`';
  expect(findUncalled(sources, architecture).map((fault) => /"(\w+)"/.exec(fault)?.[1])).toEqual([
    'dropNote',
    'openNote',
    'closeNote',
    'copyNote',
  ]);
});
