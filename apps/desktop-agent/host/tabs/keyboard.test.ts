import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';

import type { ShellWindow } from '#shell/types/index.ts';
import { createTabKeyboard } from './keyboard.ts';
import type { Tab } from './tab.ts';

test('what was typed while another tab came on screen is for that one', async () => {
  const page = {
    state: { focused: true },
    receiveTyping: async (_first: undefined, decided: Promise<void>) => decided,
    /** It is asked whether somebody writes there. */
    async call() {
      selected = next;
      await keyboard.focusTab(next);
      return true;
    },
  };
  const window = { page } as unknown as ShellWindow;
  const openTab = () => {
    const view = { window, state: { url: 'http://a.test/', responsive: true }, focus: async () => {} };
    return { view: { ...view, receiveTyping: vi.fn(async () => true) } } as unknown as Tab;
  };
  const [last, next] = [openTab(), openTab()];
  let selected = last;
  const keyboard = createTabKeyboard({
    store: { selectedIn: () => selected },
    navigation: { awaitsDocument: () => false },
    surfaceOf: () => undefined,
  });
  await keyboard.returnToTab(last);
  expect(last.view.receiveTyping).not.toBeCalled();
  expect(next.view.receiveTyping).toBeCalled();
});

test('what is typed while a page gets the keyboard for its new document is kept until it is known for whom it is', async () => {
  let keeps = false;
  const page = {
    state: { focused: true },
    focus: async () => {},
    async receiveTyping(_first: undefined, decided: Promise<void>) {
      keeps = true;
      await decided;
    },
    call: async () => keeps,
  };
  const window = { page, state: { focused: true } } as unknown as ShellWindow;
  let committed = (_: { mainFrame: boolean }) => {};
  const receiveTyping = vi.fn(async () => true);
  const view = {
    window,
    state: { url: 'http://a.test/', responsive: true, visible: true, focused: false },
    on: (name: string, hear: typeof committed) => {
      if (name === 'committed') committed = hear;
      return () => {};
    },
    call: async () => 0,
    receiveTyping,
  };
  const tab = { view } as unknown as Tab;
  let isAwaited = true;
  const keyboard = createTabKeyboard({
    store: { selectedIn: () => tab },
    navigation: { awaitsDocument: () => isAwaited },
    surfaceOf: () => ({ isKeyboardKept }),
  });
  // A key leads to another tab when the document comes.
  const isKeyboardKept = vi.fn(() => true);
  await keyboard.focusTab(tab);
  committed({ mainFrame: true });
  await expect.poll(() => isKeyboardKept.mock.results.length).toBe(1);
  expect(keeps).toBe(false);

  isKeyboardKept.mockReturnValue(false);
  await keyboard.focusTab(tab);
  isAwaited = false;
  committed({ mainFrame: true });
  await expect.poll(() => receiveTyping.mock.calls.length).toBe(1);

  // The page tells late that it has the keyboard.
  isAwaited = true;
  page.state.focused = false;
  await keyboard.focusTab(tab);
  isAwaited = false;
  committed({ mainFrame: true });
  await sleep(20);
  page.state.focused = true;
  await expect.poll(() => receiveTyping.mock.calls.length).toBe(2);
});
