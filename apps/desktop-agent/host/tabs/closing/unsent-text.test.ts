import { expect, test, vi } from 'vitest';

import type { MessageBoxOptions, ShellWindow } from '#shell/types/index.ts';
import type { Tab } from '../tab.ts';
import { createTabClosing } from './closing.ts';
import { confirmClosing } from './unsent-text.ts';

test('whoever keeps a tab goes on in it', async () => {
  const window = { page: { call: async () => false } };
  const view = { state: { title: 'Letter', visible: true }, window, frames: [] };
  const message = vi.fn(async () => ({ button: 1, checked: false }));
  expect(await confirmClosing([{ view } as unknown as Tab], 'tab', { dialogs: { message } })).toBe(false);
  const [question] = message.mock.calls[0] as unknown as [MessageBoxOptions];
  expect(await question.goesOnIn).toBe(view);
});

test.each([
  ['holds a text', false],
  ['objects to being left', true],
])(
  'whoever ends the application while a page %s is asked so in the window in front, and stays there',
  async (_, objects) => {
    const [front, behind] = [{}, { page: { call: async () => false } }] as unknown as ShellWindow[];
    const receiveTyping = vi.fn(async () => true);
    const view = {
      state: { title: 'Letter', visible: true },
      window: behind,
      frames: [{ call: async () => !objects }],
      objectsToLeaving: async () => objects,
      receiveTyping,
    };
    const message = vi.fn(async () => ({ button: 1, checked: false }));
    const { askToLeave } = createTabClosing({
      leftPages: { noteStorages: async () => {} },
      workspace: { workspaceWindows: [front, behind] },
      dialogs: { message },
    } as unknown as Parameters<typeof createTabClosing>[0]);
    const letter = { view, userVisible: true } as unknown as Tab;

    expect(await askToLeave([letter], 'application')).toBe(false);
    expect(receiveTyping).not.toHaveBeenCalled();
    expect(message).toHaveBeenCalledExactlyOnceWith(
      expect.objectContaining({ window: front, message: 'Quit Orvanta?' }),
    );
    await askToLeave([letter], 'tabs');
    expect(message).toHaveBeenLastCalledWith(
      expect.objectContaining({ window: behind, message: 'Close these tabs?' }),
    );
  },
);
