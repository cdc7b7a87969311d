import { expect, test, vi } from 'vitest';

import type { ClipboardContent } from '#shell/types/index.ts';
import { createNativeClipboard } from './native-clipboard.ts';

function open() {
  const system = {
    text: '',
    write: async ({ text = '' }: ClipboardContent) => void Object.assign(system, { text }),
    readText: async () => system.text,
    clear: () => system.write({}),
  };
  const schedule = vi.fn<(task: () => Promise<void>, delayMs: number) => void>();
  return { system, schedule, clipboard: createNativeClipboard(system, schedule) };
}

test.each([
  ['is cleared', undefined, ''],
  ['that was replaced is left alone', 'a later copy', 'a later copy'],
])('after half a minute a secret %s', async (_name, later, left) => {
  const { system, schedule, clipboard } = open();
  expect(await clipboard.copySecret('hunter2')).toEqual({ ok: true });
  if (later) system.text = later;
  const [clear, delay] = schedule.mock.calls[0]!;
  await clear();
  expect([system.text, delay]).toEqual([left, 30_000]);
});

test('a secret that cannot be read back is no success, and is cleared all the same', async () => {
  const { system, schedule, clipboard } = open();
  system.readText = () => Promise.reject(new Error('gone'));
  expect(await clipboard.copySecret('hunter2')).toEqual({ ok: false });
  expect(schedule).toHaveBeenCalledOnce();
});
