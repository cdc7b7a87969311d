import { expect, test, vi } from 'vitest';
import { createAttachmentPolicy } from './attachment-policy.ts';
import { createChatAttachmentStore } from './chat-attachments.ts';

const LIMITS = { count: 4, totalBytes: 10, textChars: 100 };
const file = (name: string, size = 1, type = '') => new File(['x'.repeat(size)], name, { type });

type Sources = Partial<Parameters<typeof createChatAttachmentStore>[0]>;

async function open({
  answer = { ok: true, policy: LIMITS, expiresAt: Date.now() + 60_000 },
  ...rest
}: {
  answer?: unknown;
} & Sources = {}) {
  const policy = createAttachmentPolicy(async () => answer);
  await policy.refresh();
  return createChatAttachmentStore({ input: null, policy, ...rest });
}

test('what is sent has the type that goes with its name, whatever the system calls it', async () => {
  const store = await open();
  store.select([file('Prices.CSV', 3, 'application/vnd.ms-excel')]);
  expect(store.snapshot().attachments[0]).toMatchObject({ progress: 0, mimeType: 'text/csv' });
  expect(await store.resolve()).toEqual([
    { filename: 'Prices.CSV', mimeType: 'text/csv', size: 3, dataUrl: 'data:text/csv;base64,eHh4' },
  ]);
  expect(store.snapshot().attachments[0]?.progress).toBe(100);
});

test.each([
  [
    'a fifth file',
    [1, 1, 1, 1, 1].map((size) => file('a.txt', size)),
    4,
    'Attach up to 4 files per message.',
  ],
  [
    'a total above the limit',
    [file('a.txt', 6), file('b.txt', 5)],
    1,
    'Attachments must total 10 B or less.',
  ],
  ['a file of exactly the limit', [file('a.txt', 10)], 1, ''],
  ['a file above the limit', [file('a.txt', 11), file('b.png')], 1, '“a.txt” exceeds the 10 B limit.'],
  ['an empty file', [file('a.txt', 0)], 0, '“a.txt” is empty.'],
  [
    'a name without an ending',
    [file('pdf')],
    0,
    '“pdf” isn’t a supported file. Choose PDF, DOCX, TXT, CSV, PNG, JPEG, or WebP.',
  ],
])('%s', async (_case, files, accepted, error) => {
  const store = await open();
  expect(store.select(files)).toBe(accepted);
  expect([store.count(), store.snapshot().error]).toEqual([accepted, error]);
});

test('a message sent before its file is refused waits once; then it goes with the files that are shown', async () => {
  const store = await open();
  await store.pick([file('a.txt')]);
  void store.pick([file('a.zip')]);
  expect(await store.resolve()).toBeNull();
  expect(store.snapshot().error).toContain('a.zip');
  expect(await store.resolve()).toHaveLength(1);
});

test('a refusal that nobody had time to read holds the message back once', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const store = await open();
  await store.pick([file('notes.txt'), file('screenshot.png', 11)]);
  expect(await store.resolve()).toBeNull();
  expect(store.snapshot().error).toContain('screenshot.png');
  expect(await store.resolve()).toHaveLength(1);
  await store.pick([file('screenshot.png', 11)]);
  vi.setSystemTime(Date.now() + 3000);
  expect(await store.resolve()).toHaveLength(1);
  vi.useRealTimers();
});

test('a file added while those before it are read belongs to the next message', async () => {
  const store = await open();
  store.select([file('first.txt')]);
  const sending = store.resolve();
  await Promise.resolve();
  store.select([file('second.txt')]);
  const sent = await sending;
  expect(sent).toHaveLength(1);
  store.clear(sent!);
  expect((await store.resolve())?.map(({ filename }) => filename)).toEqual(['second.txt']);
});

test('files stay with the conversation that they were chosen for, also while they are read', async () => {
  const { promise, resolve } = Promise.withResolvers<string>();
  const read = vi.fn(async () => 'data:,one');
  read.mockReturnValueOnce(promise);
  const store = await open({ read });
  store.showConversation('one');
  store.select([file('slow.txt')]);
  const sending = store.resolve();
  store.showConversation('two');
  resolve('data:,slow');
  expect(await sending).toBeNull();
  expect(store.hasAttachments()).toBe(false);
  store.select([file('two.txt')]);
  store.showConversation('one');
  expect(await store.resolve()).toEqual([expect.objectContaining({ dataUrl: 'data:,slow' })]);
  store.clear();
  store.showConversation('two');
  expect((await store.resolve())?.map(({ filename }) => filename)).toEqual(['two.txt']);
  store.showConversation('one');
  expect(store.hasAttachments()).toBe(false);
});

test('messages that are back with too many files together are sent once some are removed', async () => {
  const store = await open();
  const message = ['a.txt', 'b.txt', 'c.txt'].map((filename) => ({
    filename,
    mimeType: 'text/plain',
    size: 1,
    dataUrl: 'data:,',
  }));
  for (const files of [message, message.slice(1)]) store.putBack(files);
  expect(await store.resolve()).toBeNull();
  expect(store.snapshot().error).toBe('Attach up to 4 files per message.');
  store.remove(store.snapshot().attachments[0]!.id);
  expect(await store.resolve()).toHaveLength(4);
});

test('without limits that still hold nothing is accepted', async () => {
  const store = await open({ answer: { ok: true, policy: LIMITS, expiresAt: Date.now() - 1 } });
  await store.pick([file('a.txt')]);
  expect(store.snapshot()).toMatchObject({
    attachments: [],
    error: 'Refresh attachment settings and try again.',
  });
});

test('a file removed while it is read is left out; a failed one must be removed first', async () => {
  const { promise, resolve } = Promise.withResolvers<string>();
  const read = vi.fn(async () => 'data:,');
  read.mockReturnValueOnce(promise).mockRejectedValueOnce(new Error('The disk went away.'));
  const store = await open({ read });
  store.select([file('slow.txt'), file('bad.txt'), file('good.txt')]);
  const [slow, bad] = store.snapshot().attachments;
  store.remove(slow!.id);
  expect(await store.resolve()).toBeNull();
  expect(store.snapshot().error).toBe('The disk went away.');
  store.remove(bad!.id);
  resolve('data:,');
  expect((await store.resolve())?.map(({ filename }) => filename)).toEqual(['good.txt']);
});

test('a message cleared while its files are still read is not sent', async () => {
  const store = await open();
  store.select([file('a.txt')]);
  const sending = store.resolve();
  store.clear();
  expect(await sending).toBeNull();
});

test('removal is left to whoever showed the attachments', async () => {
  const store = await open();
  const onRemove = vi.fn();
  const item = {
    id: '7',
    filename: 'a.txt',
    mimeType: 'text/plain',
    size: 1,
    progress: 100,
    dataUrl: 'data:,',
  };
  store.render({ attachments: [item], onRemove });
  store.remove('7');
  expect(onRemove).toHaveBeenCalledWith('7');
  expect(store.count()).toBe(1);
});
