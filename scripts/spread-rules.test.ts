/*
 * Writes a small TypeScript project into a temporary folder and lets the search for unknown
 * members go over it. Right and mistyped records stand together in one file, and the whole list is
 * compared, so the test also proves what must not be told of.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import { findUnknownMembers } from './spread-rules.ts';

test('a mistyped member beside a spread, in one, in a copy or in what is added is told of', () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvanta-spread-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const configFile = join(folder, 'tsconfig.json');
  writeFileSync(configFile, '{ "compilerOptions": { "strict": true, "noEmit": true }, "include": ["*.ts"] }');
  writeFileSync(
    join(folder, 'note.ts'),
    `interface Note { readonly title?: string; readonly text?: string }
    declare const known: Note;
    declare const isNew: boolean;
    export const right: Note = { ...known, title: 'A', ...(isNew && { text: 'B' }) };
    export const beside: Note = { ...known, titel: 'A' };
    export const inside: Note = { ...(isNew ? { txet: 'B' } : known) };
    export const copied = (): Note => structuredClone({ title: 'A', ...(isNew && { txt: 'B' }) });
    export const frozen: Note = Object.freeze({ tilte: 'A' });
    Object.assign(known, { text: 'A', ...(isNew && { titl: 'B' }) });
    export const more = Object.assign(new Error(), { code: 1 });
    export const around: { readonly note: Note } = { ...{}, note: { tittle: 'A' } };
    export const open: Record<string, unknown> = { ...known, anything: 1 };`,
  );
  // The folder differs from run to run and is cut out of the paths. Nothing is told of `right`,
  // whose members are known, of `more`, where the result of Object.assign is used as a new record,
  // or of `open`, whose type takes any name.
  expect(findUnknownMembers(configFile).map((fault) => fault.replace(folder, ''))).toEqual([
    '/note.ts:5: "titel" is no member of Note.',
    '/note.ts:6: "txet" is no member of Note.',
    '/note.ts:7: "txt" is no member of Note.',
    '/note.ts:8: "tilte" is no member of Note.',
    '/note.ts:9: "titl" is no member of Note.',
    '/note.ts:11: "tittle" is no member of Note.',
  ]);
});
