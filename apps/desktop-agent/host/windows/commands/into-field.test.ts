import { expect, test, vi } from 'vitest';
import type { ShellWindow } from '#shell/types/index.ts';
import { typeIntoChosenTab } from './into-field.ts';

test('what is typed after two keys for other tabs goes to the one that is on screen in the end', async () => {
  const received: string[] = [];
  const opened = [Promise.withResolvers<boolean>(), Promise.withResolvers<boolean>()];
  let calls = 0;
  let selected = 'first';
  const window = {
    page: {
      state: { focused: true },
      call: () => opened[calls++]?.promise,
      receiveTyping: (_: undefined, ready: Promise<unknown>) => ready,
    },
  } as unknown as ShellWindow;
  const tabs = {
    getBrowserSurfaceCoordinator: () => ({ keepKeyboard: () => () => {} }),
    awaitsDocument: () => false,
    selectedIn: () => ({
      view: { state: { visible: true }, receiveTyping: async () => received.push(selected) },
    }),
  } as unknown as Parameters<typeof typeIntoChosenTab>[1];

  const both = [typeIntoChosenTab(window, tabs), typeIntoChosenTab(window, tabs)];
  opened[0]?.resolve(false);
  await both[0];
  selected = 'second';
  opened[1]?.resolve(false);
  await both[1];
  expect(received).toEqual(['second']);
});

test('who comes from a web page to the next writes there, and not in the field that had the keyboard here last', async () => {
  let isInField = true;
  const page = {
    state: { focused: false },
    async call(_script: unknown, [limitMs]: readonly unknown[]) {
      if (limitMs === undefined) isInField = false;
      return isInField;
    },
    receiveTyping: (_: undefined, ready: Promise<unknown>) => ready,
  };
  const view = { state: { visible: true }, receiveTyping: vi.fn() };
  await typeIntoChosenTab({ page } as unknown as ShellWindow, {
    getBrowserSurfaceCoordinator: () => ({ keepKeyboard: () => () => {} }) as never,
    awaitsDocument: () => false,
    selectedIn: () => ({ view }) as never,
    focusTab: async () => {},
  });
  expect(view.receiveTyping).toBeCalled();
});
