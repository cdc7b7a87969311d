import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import { createWrittenFileActions } from './file-actions.ts';

test('files of the workspace are opened or shown; programs are only shown, and what lies elsewhere is neither', async () => {
  const root = await mkdtemp(join(tmpdir(), 'written-'));
  onTestFinished(() => rm(root, { recursive: true }));
  const file = (name: string) => join(root, 'workspace', name);
  await mkdir(join(root, 'workspace'));
  await Promise.all(['towns.md', 'run.bat'].map((name) => writeFile(file(name), 'x')));
  await writeFile(join(root, 'secrets.txt'), 'x');
  await symlink(join(root, 'secrets.txt'), file('link.txt'));
  const done: string[] = [];
  const note = (verb: string) => async (path: string) => {
    done.push(`${verb} ${path.slice(root.length)}`);
    return { ok: true } as const;
  };
  const act = createWrittenFileActions({
    profileRoot: () => root,
    openFile: note('open'),
    showInFolder: note('show'),
  });
  const results = [];
  for (const [path, action] of [
    [file('towns.md'), 'open'],
    [file('towns.md'), 'show'],
    [file('run.bat'), 'open'],
    [file('link.txt'), 'open'],
    [file('../secrets.txt'), 'show'],
    [file('gone.md'), 'open'],
  ] as const)
    results.push((await act({ path, action })).ok);
  expect(results).toEqual([true, true, true, false, false, false]);
  expect(done).toEqual(['open /workspace/towns.md', 'show /workspace/towns.md', 'show /workspace/run.bat']);
});
