import { expect, test } from 'vitest';

import { withoutSaveNotes } from './save-notes.ts';
import { changeBeneath } from './what-changed.ts';

test.each([
  ['Send Draft saved 06:22 PM', 'Send'],
  ['- generic: Saving…', ''],
  ['- button "Send"\n- text: Entwurf um 18:22 Uhr gespeichert', '- button "Send"'],
  ['All changes saved a few seconds ago', ''],
  // What it comes to, and when, is no such note.
  ['You have saved 5 €', 'You have 5 €'],
  ['Table at 18:22', 'Table at 18:22'],
])('of “%s” the note on a draft is left out', (text, rest) => {
  expect(withoutSaveNotes(text)).toBe(rest);
});

test('a letter may go out once its draft is saved, and not when it says something else', () => {
  const pageWith = (note: string) => {
    const snapshot = `- listitem [ref=e1]:\n  - button "Send" [ref=e2]\n  - text: ${note}`;
    const forms = [{ references: ['e2'], text: `Send ${note}`, unseen: '', choices: [], action: '' }];
    return { url: '', document: 1, at: 0, snapshot, fieldState: [], forms };
  };
  const send = { tool: 'browser_click', args: { target: 'e2' }, effect: 'commit' } as const;
  const changeTo = (note: string) => changeBeneath(send, pageWith('Saving…'), pageWith(note));
  expect(changeTo('Draft saved 06:22 PM')).toBeNull();
  expect(changeTo('Sends to 40 people')).not.toBeNull();
});
