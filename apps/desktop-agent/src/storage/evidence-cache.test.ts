import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';

import { clearEvidenceCache, readEvidenceCache, writeEvidenceCache } from './evidence-cache.ts';

let profile: string;

beforeEach(async () => {
  profile = await mkdtemp(join(tmpdir(), 'evidence-'));
});

afterEach(() => rm(profile, { recursive: true, force: true }));

test('each thread keeps its own evidence until it is cleared', async () => {
  const stored = await writeEvidenceCache(profile, { title: 'Page' }, 'thread-1');
  expect(stored).toEqual({ title: 'Page', cachedAt: expect.stringMatching(/Z$/) });
  expect(await readEvidenceCache(profile, 'thread-1')).toEqual(stored);
  expect(await readEvidenceCache(profile, 'thread-2')).toBeNull();
  expect(await readEvidenceCache(profile)).toBeNull();

  await clearEvidenceCache(profile, 'thread-1');
  await clearEvidenceCache(profile, 'thread-1');
  expect(await readEvidenceCache(profile, 'thread-1')).toBeNull();
  expect(await writeEvidenceCache(profile, null, 'thread-1')).toBeNull();
});

test('nothing secret that a page showed is kept', async () => {
  const url = 'https://shop.example/a?token=s3cret&page=2';
  await writeEvidenceCache(
    profile,
    { url, visibleText: 'Your password is s3cret-Kettle. Keep it.' },
    'thread-1',
  );
  expect(await readEvidenceCache(profile, 'thread-1')).toMatchObject({
    url: 'https://shop.example/a?page=2',
    visibleText: 'Your password is [redacted]. Keep it.',
  });
});

test('an early file holds the bare evidence, and a wrong one is set aside', async () => {
  const data = join(profile, 'data');
  await mkdir(data);
  await writeFile(join(data, 'evidence-cache.local.json'), '{"title":"Old"}');
  expect(await readEvidenceCache(profile)).toEqual({ title: 'Old' });

  await writeFile(join(data, 'evidence-cache.local.json'), '{"version":1,"evidence":"text"}');
  expect(await readEvidenceCache(profile)).toBeNull();
  expect(await readdir(data)).toContainEqual(expect.stringContaining('.corrupt-'));
});

test.each(['short', '../../../thread', 'thread/one'])('no file is named by the thread id %s', async (id) => {
  await expect(readEvidenceCache(profile, id)).rejects.toThrow('Invalid evidence thread id.');
  await expect(clearEvidenceCache(profile, id)).rejects.toThrow('Invalid evidence thread id.');
});
