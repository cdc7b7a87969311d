import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';

import {
  appendActionLog,
  appendAIExchangeLog,
  appendDiagnosticEvent,
  clearActionLog,
  readRecentActionLog,
} from './profile-logs.ts';

let profile: string;
let data: string;

beforeEach(async () => {
  profile = await mkdtemp(join(tmpdir(), 'logs-'));
  data = join(profile, 'data');
});

afterEach(() => rm(profile, { recursive: true, force: true }));

const line = (number: number) => `${JSON.stringify({ number })}\n`;
const lines = (from: number, count: number) =>
  Array.from({ length: count }, (_, index) => line(from + index)).join('');
const numbers = (entries: Record<string, unknown>[]) => entries.map((entry) => entry.number);

test('a log belongs to its owner and holds one JSON object a line', async () => {
  const entry = await appendAIExchangeLog(profile, { event: 'asked' });
  await appendDiagnosticEvent(profile, { event: 'failed', timestamp: 'then' });

  const file = join(data, 'ai-exchange-log.jsonl');
  expect(await readFile(file, 'utf8')).toBe(`${JSON.stringify(entry)}\n`);
  expect(Object.keys(entry)).toEqual(['timestamp', 'event']);
  expect((await stat(file)).mode & 0o777).toBe(0o600);
  expect(JSON.parse(await readFile(join(data, 'service-diagnostics.jsonl'), 'utf8')).timestamp).toBe('then');
});

test('a full log becomes an archive, and only so many archives are kept', async () => {
  const text = 'x'.repeat(600);
  // The least a log may hold is 1024 bytes, so every second entry finds it full.
  for (let number = 1; number <= 5; number++) {
    await appendActionLog(profile, { number, text }, { maximumBytes: 10, archiveCount: 3 });
  }
  expect((await readdir(data)).sort()).toEqual([
    'action-log.jsonl',
    'action-log.jsonl.1',
    'action-log.jsonl.2',
    'action-log.jsonl.3',
  ]);
  expect(numbers(await readRecentActionLog(profile))).toEqual([3, 4, 5]);
});

test('appending at once loses no line', async () => {
  const sent = Array.from({ length: 40 }, (_, number) => number);
  const text = 'x'.repeat(100);
  const limits = { maximumBytes: 1024, archiveCount: 10 };
  await Promise.all(sent.map((number) => appendActionLog(profile, { number, text }, limits)));

  const texts = await Promise.all((await readdir(data)).map((name) => readFile(join(data, name), 'utf8')));
  const kept = texts
    .join('')
    .split('\n')
    .filter(Boolean)
    .map((entry) => JSON.parse(entry).number);
  expect(kept.sort((a, b) => a - b)).toEqual(sent);
  expect(texts.length).toBeGreaterThan(5);
  expect(Math.max(...texts.map(({ length }) => length))).toBeLessThanOrEqual(1024);
});

test('recent entries reach back into the archives, oldest first, past broken lines', async () => {
  await appendActionLog(profile, { number: 70 });
  await writeFile(join(data, 'action-log.jsonl'), `${lines(41, 15)}{"number":\n${lines(56, 15)}`);
  await writeFile(join(data, 'action-log.jsonl.1'), lines(1, 40));

  const entries = numbers(await readRecentActionLog(profile));
  expect(entries).toEqual(Array.from({ length: 50 }, (_, index) => 21 + index));
  expect(numbers(await readRecentActionLog(profile, 2))).toEqual([69, 70]);
  expect(await readRecentActionLog(profile, Number.NaN)).toHaveLength(50);

  await clearActionLog(profile);
  expect(await readRecentActionLog(profile)).toEqual([]);
  expect(await readdir(data)).toEqual([]);
});

test('only the last megabyte of a long log is read, without the line it cuts', async () => {
  await appendActionLog(profile, {});
  const long = Array.from(
    { length: 300 },
    (_, number) => `${JSON.stringify({ number, text: 'é'.repeat(2500) })}\n`,
  );
  await writeFile(join(data, 'action-log.jsonl'), long.join(''));
  const entries = numbers(await readRecentActionLog(profile, 1000));
  const expected = Math.floor((1024 * 1024) / Buffer.byteLength(long[299]!));
  expect(entries).toEqual(Array.from({ length: expected }, (_, index) => 300 - expected + index));
});
