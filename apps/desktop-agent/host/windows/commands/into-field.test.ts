import { expect, test } from 'vitest';
import type { ShellWindow } from '#shell/types/index.ts';
import { typeIntoChosenTab } from './into-field.ts';

test('what is typed after two keys for other tabs goes to the one that is on screen in the end', async () => {
  const received: string[] = [];
  const opened = [Promise.withResolvers<boolean>(), Promise.withResolvers<boolean>()];
  let calls = 0;
  let selected = 'first';
  const window = {
    page: {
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
