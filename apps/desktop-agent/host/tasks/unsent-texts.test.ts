import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { ShellWindow } from '#shell/types/index.ts';
import { createUnsentTexts } from './unsent-texts.ts';

const HOME = { taskId: null, text: 'Half a thought' };
const TASK = { taskId: 'list', text: 'And my password is hunter2' };
const TEA = { viewId: 'tab', chatKey: 'tea.example', spaceId: 'work', text: 'And milk?' };

test('unsent texts outlive their window and the application, each once, and reach the disk without secrets', async () => {
  const data = await mkdtemp(join(tmpdir(), 'orvan-unsent-'));
  onTestFinished(() => rm(data, { recursive: true }));
  const start = () => {
    const texts = createUnsentTexts();
    texts.profileMember.enter?.({ id: 'person', root: data, data });
    return texts;
  };
  const [first, second, third] = [{}, {}, {}] as ShellWindow[];

  const before = start();
  const alone = { isAlone: true };
  expect(await before.take(first!, alone)).toEqual([]);
  before.keep(first!, [HOME, TASK]);
  before.keep(second!, [TEA]);
  expect(before.windowClosed(first!)).toBe(true);
  await before.saved();
  expect(await before.take(second!, { isAlone: false })).toEqual([TASK]);
  before.keep(second!, [TEA, TASK]);
  expect(await Promise.all([before.take(third!, alone), before.take(third!, alone)])).toEqual([[HOME], []]);

  const after = start();
  const masked = (await after.take(first!, alone)).find((unsent) => unsent.text.includes('password'));
  expect(masked?.text).toMatch(/^And my password is (?!hunter2)/);
  after.keep(first!, [TEA]);
  await after.saved();
  expect(await readFile(join(data, 'unsent-texts.json'), 'utf8')).not.toMatch(/hunter2|thought/);
  expect(await start().take(first!, alone)).toEqual([TEA]);
});
