import { expect, test, vi } from 'vitest';

import { shellError } from '../engine/errors.ts';
import type { PageView, Views } from '../types/index.ts';
import { createKeyboard } from './keyboard.ts';

test('a key reaches its page also when the tab that has the keyboard is closed in that moment', async () => {
  const window = {};
  const closing = { window, state: { focused: true } } as unknown as PageView;
  const focus = vi.fn(async () => {});
  const view = { window, state: { focused: false }, frames: [], focus } as unknown as PageView;
  const keyboard = createKeyboard({ all: [closing, view] } as unknown as Views, {
    heir: async () => undefined,
    leaveKeyboardTo: async () => {},
    untilTyped: async () => {},
    catchStrayKeys: async () => Promise.reject(shellError('gone', 'The page has been closed.')),
  });

  expect(await keyboard.lend(view, async () => 'pressed', 'a')).toBe('pressed');
  expect(focus).toHaveBeenCalledOnce();
});
