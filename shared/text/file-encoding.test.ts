import { expect, test } from 'vitest';

import { fileBase64, inferredFileType } from './file-encoding.ts';

test.each([
  ['My.CV.PDF', 'application/pdf'],
  ['png', 'image/png'],
  ['notes.docx', ''],
  [null, ''],
])('%s has the type "%s"', (name, type) => {
  expect(inferredFileType(name)).toBe(type);
});

test('a file of any size keeps its bytes', async () => {
  const bytes = Uint8Array.from({ length: 100_001 }, (_, index) => index % 256);
  expect(await fileBase64(new Blob([bytes]))).toBe(Buffer.from(bytes).toString('base64'));
});
