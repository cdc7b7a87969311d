import { randomUUID } from 'node:crypto';
import { mkdir, mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ShellWindow } from '#shell/types/index.ts';
import { createFakeSecrets } from '../profile/credentials/fake-secrets.ts';
import { createSecureStorage } from '../profile/credentials/secure-storage.ts';
import { createUnsentTexts } from './unsent-texts.ts';

const HOME = { taskId: null, text: 'Half a thought' };
const TASK = { taskId: 'list', text: 'And my password is hunter2' };
const HOME_ASK = { viewId: 'home', chatKey: '', spaceId: null, text: 'What is new?' };
const TEA = { viewId: 'tab', chatKey: 'tea.example', spaceId: 'work', text: 'And milk?' };

async function openFolder() {
  const data = await mkdtemp(join(tmpdir(), 'orvan-unsent-'));
  onTestFinished(() => rm(data, { recursive: true }));
  const owners = new Map<string, ShellWindow>();
  /** The windows that have a task in their strips, also closed ones. */
  const windowsOfTask = new Map<string, readonly ShellWindow[]>();
  const mayHaveTask = (key: string, taskId: string) =>
    windowsOfTask.get(taskId)?.some((window) => keyOf(window) === key) ?? true;
  /** Those of windows that are open or that come back, each with its former key. */
  const keys = new Map<ShellWindow, string>();
  const newKeys = new WeakMap<ShellWindow, string>();
  function keyOf(window: ShellWindow): string {
    const key = keys.get(window) ?? newKeys.get(window) ?? randomUUID();
    newKeys.set(window, key);
    return key;
  }
  const isKeyOfAnother = (window: ShellWindow, key: string) =>
    [...keys].some(([other, known]) => known === key && other !== window);
  const [moved, waits, tellPerson] = [vi.fn(), vi.fn(), vi.fn()];
  const storage = createSecureStorage({
    secrets: createFakeSecrets(),
    readEnabled: () => undefined,
    writeEnabled: () => {},
  });
  function start(unasked = storage.unasked) {
    const texts = createUnsentTexts({
      keyOf,
      isKeyOfAnother,
      windowOf: (pageId) => owners.get(pageId),
      mayHaveTask,
      moved,
      noteWrittenBeside: () => {},
      waits,
      tellPerson,
      storage: () => ({ unasked }),
    });
    texts.profileMember.enter?.({ id: 'person', root: data, data });
    return texts;
  }
  return { data, keys, owners, windowsOfTask, moved, waits, tellPerson, start };
}

test('unsent texts outlive their window and the application, each once, and reach the disk without secrets', async () => {
  const { data, start } = await openFolder();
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

  // The engine has died, and all windows are back before the page of the first one asks.
  before.keep(third!, [HOME]);
  for (const window of [second!, third!]) before.windowClosed(window);
  const beside = { isAlone: false };
  expect(await before.take({} as ShellWindow, beside)).toContainEqual(HOME);
  before.keep(first!, [HOME, TASK]);

  await before.saved();
  expect(await readFile(join(data, 'unsent-texts.json'), 'utf8')).not.toContain('hunter2');
  // The key may be gone, as on another machine.
  const unasked = { seal: vi.fn(), open: () => Promise.reject(new Error('Locked.')) };
  const masked = { ...TASK, text: 'And my password is [redacted]' };
  expect(await start(unasked).take(first!, alone)).toContainEqual(masked);

  const after = start();
  expect(await after.take(first!, alone)).toContainEqual(TASK);
  after.keep(first!, [{ ...TEA, queued: { threadId: 'tea', texts: ['And hunter2?'] } }]);
  await after.saved();
  expect(await readFile(join(data, 'unsent-texts.json'), 'utf8')).not.toMatch(/hunter2|thought/);
  expect(await start().take(first!, alone)).toEqual([TEA]);
});

test('what is written to a task waits for the window that has the task, also over a restart, or for whoever opens it', async () => {
  const { windowsOfTask, start } = await openFolder();
  const [first, second] = [{}, {}] as ShellWindow[];
  const letter = { taskId: 'letter', text: 'And greet Ann' };
  windowsOfTask.set('letter', [second!]);
  const texts = start();
  texts.keep(second!, [letter]);
  texts.windowClosed(second!);
  expect(await texts.take(first!, { isAlone: true })).toEqual([]);
  texts.keep(first!, [HOME]);
  await texts.saved();

  const after = start();
  // The first window is back before the others.
  expect(await after.take(first!, { isAlone: true })).toEqual([HOME]);
  expect(await after.take(second!, { isAlone: false })).toEqual([letter]);
  after.windowClosed(second!);
  windowsOfTask.set('letter', [second!, first!]);
  expect(await after.take(first!, { isAlone: false })).toEqual([letter]);
});

test('one task in two windows has the words of each in its own again', async () => {
  const { keys, windowsOfTask, start } = await openFolder();
  const [first, second] = [{}, {}] as ShellWindow[];
  keys.set(first!, 'first').set(second!, 'second');
  windowsOfTask.set('letter', [first!, second!]);
  const [greeting, date] = ['And greet Ann', 'And add the date'].map((text) => ({ taskId: 'letter', text }));
  const texts = start();
  texts.keep(first!, [greeting!]);
  texts.keep(second!, [date!]);
  await texts.saved();

  const after = start();
  // The first window begins with a new key.
  keys.set(first!, 'anew');
  expect(await after.take(first!, { isAlone: true })).toEqual([greeting]);
  expect(await after.take(second!, { isAlone: false })).toEqual([date]);
  keys.delete(second!);
  after.windowClosed(second!);
  expect(await after.take(first!, { isAlone: true })).toEqual([date]);
});

test('what is written on Home comes back in its own window, also over a restart, unless that one stays away', async () => {
  const { keys, start } = await openFolder();
  const [first, second, third] = [{}, {}, {}] as ShellWindow[];
  const todo = { isTodo: true as const, text: 'Buy milk' };
  keys.set(first!, 'first').set(second!, 'second').set(third!, 'third');
  const texts = start();
  texts.keep(first!, [HOME]);
  texts.keep(second!, [{ ...HOME, text: 'Of the second' }, todo]);
  texts.keep(third!, [{ ...HOME, text: 'Of the third' }]);
  await texts.saved();

  const after = start();
  // The first window begins with a new key.
  keys.set(first!, 'anew');
  expect(await after.take(first!, { isAlone: true })).toEqual([HOME]);
  expect(await after.take(second!, { isAlone: false })).toEqual([{ ...HOME, text: 'Of the second' }, todo]);
  keys.delete(third!);
  keys.delete(second!);
  expect(await after.take(first!, { isAlone: true })).toEqual([{ ...HOME, text: 'Of the third' }]);
});

test('what is written beside a page goes with it to its next window, once, and with the last page of a window to another', async () => {
  const { owners, moved, waits, start } = await openFolder();
  const [first, second] = [{}, {}] as ShellWindow[];
  const beside = { isAlone: false };
  const texts = start();
  owners.set('tab', first!);
  texts.keep(first!, [HOME, TEA]);
  texts.keep(second!, [HOME_ASK]);
  texts.followPages();
  expect(moved).not.toHaveBeenCalled();

  owners.set('tab', second!);
  texts.followPages();
  // The page of the first window doesn't know yet.
  texts.keep(first!, [HOME, TEA]);
  expect([moved.mock.calls, waits.mock.calls]).toEqual([[['tab', first]], [[second]]]);
  expect(await texts.take(first!, beside)).toEqual([]);
  expect(waits).toHaveBeenLastCalledWith(second);
  expect(await texts.take(second!, beside)).toEqual([TEA]);

  owners.delete('tab');
  expect(texts.windowClosed(second!)).toBe(true);
  expect(await texts.take(first!, beside)).toEqual([TEA]);
  await texts.saved();
  expect(await start().take(first!, { isAlone: true })).toEqual([HOME_ASK, TEA, HOME]);
});

test('files are kept for as long as a text has them; what is private goes along with its page, and never onto the disk', async () => {
  const { data, owners, start } = await openFolder();
  const [first, second] = [{}, {}] as ShellWindow[];
  const [kept, former] = ['11111111-1111-4111-8111-111111111111', '22222222-2222-4222-8222-222222222222'];
  const withFile = (id: string) => ({
    taskId: null,
    text: '',
    files: [{ id, filename: 'receipt.png', mimeType: 'image/png', size: 1 }],
  });
  const secret = { ...TEA, viewId: 'private', isPrivate: true };
  owners.set('private', first!);
  const texts = start();
  texts.keep(first!, [withFile(kept), withFile(former), secret]);
  for (const id of [kept, former]) await texts.keepFile(id, `data:,${id}`);
  await texts.keepFile('33333333-3333-4333-8333-333333333333', 'data:,nobody’s');
  const files = () => readdir(join(data, 'unsent-files'));
  expect((await files()).toSorted()).toEqual([kept, former]);

  owners.set('private', second!);
  texts.followPages();
  expect(await texts.take(second!, { isAlone: false })).toEqual([secret]);
  owners.delete('private');
  texts.windowClosed(second!);

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  texts.keep(first!, [withFile(kept)]);
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  await expect.poll(files).toEqual([kept]);
  await texts.saved();
  const next = start();
  expect(await next.take(first!, { isAlone: true })).toEqual([withFile(kept)]);
  expect([await next.readFile(kept), await next.readFile('../unsent-texts.json')]).toEqual([
    `data:,${kept}`,
    null,
  ]);
});

test('what a disk refuses is told once, and saved as soon as there is room again, though nobody types on', async () => {
  const { data, tellPerson, start } = await openFolder();
  const [window] = [{}] as ShellWindow[];
  const texts = start();
  await texts.take(window!, { isAlone: true });
  const inTheWay = join(data, 'unsent-texts.json');
  await mkdir(join(inTheWay, 'folder'), { recursive: true });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  for (const text of ['Half', 'Half a thought']) {
    texts.keep(window!, [{ ...HOME, text }]);
    await texts.saved();
  }
  expect(tellPerson.mock.calls).toEqual([[expect.stringContaining('What you type can’t be saved.')]]);

  await rm(inTheWay, { recursive: true });
  vi.advanceTimersByTime(10_000);
  vi.useRealTimers();
  await expect.poll(() => readFile(inTheWay, 'utf8').catch(() => '')).toContain('Half a thought');
});

test('what was sent is off the disk at once, so that no crash brings it back as unsent', async () => {
  const { data, start } = await openFolder();
  const [window] = [{}] as ShellWindow[];
  const texts = start();
  await texts.take(window!, { isAlone: true });
  texts.keep(window!, [HOME]);
  await texts.saved();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  texts.keep(window!, []);
  const file = () => readFile(join(data, 'unsent-texts.json'), 'utf8');
  await vi.waitFor(async () => expect(await file()).not.toContain(HOME.text));
});
