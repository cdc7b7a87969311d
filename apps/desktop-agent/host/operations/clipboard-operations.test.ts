import { expect, test, vi } from 'vitest';

import type { Clipboard } from '#shell/types/index.ts';
import { createNativeClipboard } from '../app/native-clipboard.ts';
import type { CallerHandler } from '../bridge/handler-registry.ts';
import type { MainIpc } from '../bridge/main-ipc.ts';
import { answerClipboardMethods } from './clipboard-operations.ts';

function open(heldBy?: string) {
  let content = heldBy ?? '';
  const clipboard: Partial<Clipboard> = {
    readText: async () => content,
    write: vi.fn(async ({ text = '' }) => {
      if (heldBy === undefined) content = text;
    }),
  };
  const handle = vi.fn<(channel: string, handler: CallerHandler) => void>();
  answerClipboardMethods(
    { handle: handle as unknown as MainIpc['handle'] },
    createNativeClipboard(clipboard as Clipboard),
  );
  const [, write] = handle.mock.calls[0]!;
  return { clipboard, write: (...content: unknown[]) => write({ view: undefined }, ...content) };
}

test.each([
  ['a text', 'Nepal\nand China', true],
  ['the longest text', 'x'.repeat(1_000_000), true],
  ['a text one too long', 'x'.repeat(1_000_001), false],
  ['no text', undefined, false],
])('%s', async (_name, text, ok) => {
  const { clipboard, write } = open();
  expect(await write(text)).toEqual({ ok });
  expect(clipboard.write).toHaveBeenCalledTimes(ok ? 1 : 0);
});

test('an answer keeps its form where that can be pasted', async () => {
  const { clipboard, write } = open();
  expect(await write('**a**', '<b>a</b>')).toEqual({ ok: true });
  expect(clipboard.write).toHaveBeenCalledWith({ text: '**a**', html: '<b>a</b>' });
});

test('a clipboard that another program keeps is no success', async () => {
  expect(await open('theirs').write('ours')).toEqual({ ok: false });
});
