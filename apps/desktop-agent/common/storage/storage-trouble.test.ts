import { mkdir, writeFile } from 'node:fs/promises';
import { expect, test, vi } from 'vitest';

import { codedError } from '#shared/coded-error.ts';
import { createFailureLog, STORE_TOO_NEW, storageTrouble } from './storage-trouble.ts';

const failureOf = (work: Promise<unknown>) =>
  work.then(
    () => undefined,
    (error: unknown) => error,
  );

test('a disk or folder that refuses is told in words that help, and nothing else is taken for one', async () => {
  expect(storageTrouble(codedError('ENOSPC', 'write'))).toContain('no space left');
  expect(storageTrouble(codedError(STORE_TOO_NEW, 'Store version 3.'))).toContain('newer version of Orvanta');
  const gone = './gone.ts';
  expect(storageTrouble(await failureOf(import(gone)))).toContain('close it and start it again');
  const file = import.meta.filename;
  const folderOfFile = await failureOf(writeFile(`${file}/inside/a.json`, ''));
  expect(storageTrouble(folderOfFile)).toContain(`can’t use the folder ${file}/inside.`);
  expect(storageTrouble(await failureOf(mkdir(`${file}/data`)))).toContain(`the folder ${file}/data.`);
  expect(storageTrouble(codedError('EACCES', 'listen'))).toBeUndefined();
  expect(storageTrouble(undefined)).toBeUndefined();
});

test('the terminal hears of such trouble once, and of a fault each time', () => {
  const said = vi.spyOn(console, 'error').mockReturnValue();
  const detailed = vi.spyOn(console, 'debug').mockReturnValue();
  const logFailure = createFailureLog();
  const full = codedError('ENOSPC', 'write');
  const fault = new TypeError('x is undefined');
  for (const error of [full, fault, full, fault]) logFailure(error);
  expect(said.mock.calls).toEqual([[expect.stringContaining('no space left')], [fault], [fault]]);
  expect(detailed.mock.calls).toEqual([[full], [full]]);
  vi.restoreAllMocks();
});
