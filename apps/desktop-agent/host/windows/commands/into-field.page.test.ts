import { expect, test, vi } from 'vitest';
import type { ShellWindow } from '#shell/types/index.ts';
import { typeIntoChosenTab, typeIntoDocument } from './into-field.ts';

test('what is typed after two keys for other tabs goes to the one that is on screen in the end', async () => {
  const received: string[] = [];
  const opened = [Promise.withResolvers<boolean>(), Promise.withResolvers<boolean>()];
  let calls = 0;
  let selected = 'first';
  const window = {
    page: {
      state: { focused: true },
      call: async (_script: unknown, [limitMs]: readonly unknown[]) =>
        limitMs !== undefined && opened[calls++]?.promise,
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

test.each([
  { from: 'a web page', hadKeyboard: false, goesOnTo: 'next', writesIn: 'its page' },
  { from: 'a field beside the last one', hadKeyboard: true, goesOnTo: 'next', writesIn: 'its page' },
  {
    from: 'a field, where there is no other tab',
    hadKeyboard: true,
    goesOnTo: 'last',
    writesIn: 'the field',
  },
  {
    from: 'the address box of a tab that never came, back',
    hadKeyboard: true,
    goesOnTo: 'last',
    writesIn: 'its page',
    showsAddress: true,
  },
])('who comes from $from to the $goesOnTo tab writes in $writesIn', async (given) => {
  document.body.innerHTML = '<textarea></textarea>';
  const field = document.querySelector('textarea');
  field?.focus();
  const page = {
    state: { focused: given.hadKeyboard },
    call: async (script: (...args: unknown[]) => unknown, args: unknown[]) => script(...args),
    receiveTyping: (_: undefined, ready: Promise<unknown>) => ready,
  };
  const view = { state: { visible: true }, receiveTyping: vi.fn() };
  const shown = { last: { view }, next: { view } };
  let selected = shown.last;
  const done = typeIntoChosenTab({ page } as unknown as ShellWindow, {
    getBrowserSurfaceCoordinator: () => ({ keepKeyboard: () => () => {} }) as never,
    awaitsDocument: () => false,
    selectedIn: () => selected as never,
    focusTab: async () => {},
  });
  selected = shown[given.goesOnTo as 'next'];
  if (field && given.showsAddress) field.value = 'https://example.com/';
  await done;
  expect(view.receiveTyping).toBeCalledTimes(given.writesIn === 'its page' ? 1 : 0);
  expect(document.activeElement === field).toBe(given.writesIn === 'the field');
});

test('a document that takes too long to draw its search field has the keyboard all the same', async () => {
  const url = 'orvanta://history';
  const view = { state: { visible: true }, call: () => Promise.reject(new Error('No field yet.')) };
  const tab = { displayUrl: url, view } as never;
  const page = { receiveTyping: (_: undefined, ready: Promise<unknown>) => ready.catch(() => true) };
  let isKept = false;
  const focusTab = vi.fn(async () => expect(isKept).toBe(false));
  const selectedIn = vi.fn(() => tab).mockReturnValueOnce(undefined as never);
  const keepKeyboard = () => {
    isKept = true;
    return () => {
      isKept = false;
    };
  };
  await typeIntoDocument({ page } as unknown as ShellWindow, url, {
    getBrowserSurfaceCoordinator: () => ({ keepKeyboard, presentation: {} }) as never,
    awaitsDocument: () => false,
    selectedIn,
    focusTab,
  });
  expect(focusTab).toBeCalledWith(tab);
});

test('what is typed for a document is in its search field before the rest of it has loaded', async () => {
  const url = 'orvanta://history';
  const view = { state: { visible: true, loading: true }, call: async () => {}, receiveTyping: vi.fn() };
  let isAwaited = true;
  const page = { receiveTyping: (_: undefined, ready: Promise<unknown>) => ready };
  const typed = typeIntoDocument({ page } as unknown as ShellWindow, url, {
    getBrowserSurfaceCoordinator: () => ({ keepKeyboard: () => () => {}, presentation: {} }) as never,
    awaitsDocument: () => isAwaited,
    selectedIn: () => ({ displayUrl: url, view }) as never,
    focusTab: async () => {},
  });
  expect(view.receiveTyping).not.toBeCalled();
  isAwaited = false;
  await typed;
  expect(view.receiveTyping).toBeCalledTimes(1);
});

test('what is typed for a document waits for it as long as it is on its way', async () => {
  const url = 'orvanta://history';
  let seconds = 0;
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => ++seconds * 1000);
  const view = { state: { visible: true }, call: async () => {}, receiveTyping: vi.fn() };
  const page = { receiveTyping: (_: undefined, ready: Promise<unknown>) => ready };
  const presentation = { pending: {}, desiredTabId: url };
  await typeIntoDocument({ page } as unknown as ShellWindow, url, {
    getBrowserSurfaceCoordinator: () => ({ keepKeyboard: () => () => {}, presentation }) as never,
    awaitsDocument: () => false,
    selectedIn: () => (seconds > 15 ? { displayUrl: url, view } : undefined) as never,
    focusTab: async () => {},
  }).finally(() => clock.mockRestore());
  expect(view.receiveTyping).toBeCalledTimes(1);
});
