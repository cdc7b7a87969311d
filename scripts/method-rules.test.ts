import { expect, test } from 'vitest';

import { findMethodFaults } from './method-rules.ts';

const NOTES = 'apps/desktop-agent/renderer/bundle/notes/';
const WIRING = 'apps/desktop-agent/renderer/controller/notes/';

test('methods that an internal document may not call, and swapped arguments, are told of', () => {
  const sources = {
    'shared/bridge/host-methods.ts': `export const HOST_METHODS = {
  readNote: { channel: 'orvan-notes:read', internal: true },
  dropNote: { channel: 'orvan-notes:drop', internal: false },
  pinNote: { channel: 'orvan-notes:pin', internal: false },
  moveNote: {
    channel: 'orvan-notes:move',
    asRecord: ['to', 'from'],
    internal: true,
  },
  nameNote: { channel: 'orvan-notes:name', asRecord: ['id', 'title'], internal: true },
};`,
    'shared/notes/contract.ts': `  methods: {
    moveNote(from: string, to: string): Done;
    nameNote(noteId: string, title: string): Done;`,
    [`${NOTES}markup.html`]: `<div data-island="notes-button"></div>
<section data-routes="notes" hidden>
  <div data-island="notes-page"></div>
</section>`,
    [`${NOTES}area.ts`]: `import { NotesButton } from './button.tsx';
import { NotesPage } from './page.tsx';

  islands: {
    'notes-button': NotesButton,
    'notes-page': whenFirstShown(NotesPage, isNotes),
  },`,
    [`${NOTES}button.tsx`]: 'export const NotesButton = () => host?.pinNote?.();',
    [`${NOTES}page.tsx`]:
      "import { Row } from './row.tsx';\n\nexport function NotesPage() {\n  host?.readNote?.();",
    [`${NOTES}row.tsx`]: 'host\n  ?.dropNote?.();',
    [`${WIRING}page.ts`]: 'page.documents.onRoute(() => host?.pinNote?.());',
    [`${WIRING}button.ts`]: 'host?.pinNote?.();',
  };
  expect(findMethodFaults(new Map(Object.entries(sources)), {})).toEqual([
    `${WIRING}page.ts is part of an internal document, to which shared/bridge/host-methods.ts refuses "pinNote".`,
    `${NOTES}row.tsx is part of an internal document, to which shared/bridge/host-methods.ts refuses "dropNote".`,
    'shared/bridge/host-methods.ts gives "moveNote" its arguments under each other\'s names.',
  ]);
});
