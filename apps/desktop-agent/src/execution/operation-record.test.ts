import { type FileHandle, mkdtemp, open, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';

import { createOperationRecord } from './operation-record.ts';

test.skipIf(process.platform === 'win32')(
  'a claim is on the disk with its name before the write may be sent',
  async () => {
    const root = await mkdtemp(join(tmpdir(), 'journal-'));
    onTestFinished(() => rm(root, { recursive: true }));
    await using handle = await open(root);
    const flushed: number[] = [];
    const spy = vi.spyOn(Object.getPrototypeOf(handle), 'sync').mockImplementation(async function (
      this: unknown,
    ) {
      flushed.push((await (this as FileHandle).stat()).ino);
    });
    onTestFinished(() => spy.mockRestore());

    await createOperationRecord(root, 'write').claim();
    for (const path of ['data/execution-outcomes/write.json', 'data/execution-outcomes', 'data'])
      expect(flushed).toContain((await stat(join(root, path))).ino);
  },
);
