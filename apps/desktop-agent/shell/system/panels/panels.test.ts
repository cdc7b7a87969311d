import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import type { FramePages } from '../../internals.ts';
import type { Appearance, PageView, Windows } from '../../types/index.ts';
import { createDialogs } from '../dialogs.ts';
import { showMessageBox } from './message-box.in-page.ts';
import { createPanels } from './panels.ts';

/** The questions of a window whose frame page does what the test says. */
function dialogsOver(page: object) {
  const quiet = {
    whenNobodyWrites: async () => false,
    keepKeyboard: () => () => {},
    leadingKeys: () => [],
    receiver: () => undefined,
  };
  const panels = createPanels({
    framePages: { any: () => ({ ...quiet, ...page }) } as unknown as FramePages,
    windows: { focused: {}, all: [] } as unknown as Windows,
    appearance: { dark: false } as Appearance,
  });
  return createDialogs(panels);
}

test('a question that is closed is answered before its page has the keyboard again, and the next one comes after that', async () => {
  const order: string[] = [];
  const asking = {
    state: { focused: true },
    async receiveTyping() {
      await nextTurn();
      order.push('keyboard');
    },
  };
  const page = {
    window: { views: [asking] },
    call: async (script: unknown) => void (script === showMessageBox && order.push('question')),
  };
  const dialogs = dialogsOver(page);
  const { button } = await dialogs.message({ message: 'Sure?', buttons: ['OK', 'Cancel'] });
  order.push('answer');
  expect(button).toBe(1);
  await dialogs.message({ message: 'Really?', buttons: ['OK'] });
  expect(order).toEqual(['question', 'answer', 'keyboard', 'question']);
});

test('whoever is given the keyboard behind a question has it once that is answered', async () => {
  const focused: string[] = [];
  const view = (name: string, isFocused: boolean) => ({
    state: { focused: isFocused },
    receiveTyping: async () => void focused.push(name),
  });
  const [left, next] = [view('left', true), view('next', false)];
  let receiver: typeof next | undefined;
  const page = {
    window: { views: [left, next] },
    async call(script: unknown) {
      if (script !== showMessageBox) return undefined;
      receiver = next;
      return { button: 0, checked: false };
    },
    receiver: () => receiver,
  };
  await dialogsOver(page).message({ message: 'Sure?', buttons: ['OK'] });
  expect(focused).toEqual(['next']);
});

test.each([
  ['stays in', 1, 'asked about'],
  ['leaves', 0, 'left'],
])('whoever %s a page goes on there, or where they were', async (_what, button, place) => {
  const focused: string[] = [];
  const view = (name: string, isFocused: boolean) => ({
    state: { focused: isFocused },
    receiveTyping: async () => void focused.push(name),
  });
  const [left, asked] = [view('left', true), view('asked about', false)];
  const page = {
    window: { views: [left, asked] },
    call: async (script: unknown) => (script === showMessageBox ? { button, checked: false } : undefined),
  };
  await dialogsOver(page).message({
    message: 'Leave?',
    buttons: ['Leave', 'Stay'],
    cancelButton: 1,
    goesOnIn: Promise.resolve(asked as unknown as PageView),
  });
  await vi.waitFor(() => expect(focused).toEqual([place]));
});
