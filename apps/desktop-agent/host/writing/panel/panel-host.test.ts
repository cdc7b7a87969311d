import { expect, test, vi } from 'vitest';

import type { PageView, ShellWindow } from '#shell/types/index.ts';
import { createWritingPanelHost } from './panel-host.ts';

/** A window with the panel over a page, and the keyboard in one of the two. */
async function openPanel() {
  const bounds = { x: 0, y: 0, width: 400, height: 300 };
  const window = { state: {} } as { state: object; page?: ReturnType<typeof view> };
  let holder: object | undefined;
  function view() {
    const own = { visible: false, bounds };
    const made = {
      window,
      state: {
        get focused() {
          return holder === made;
        },
        get visible() {
          return own.visible;
        },
        bounds,
      },
      on: () => () => {},
      guardNavigation() {},
      load: async () => {},
      send() {},
      raise: async () => {},
      setBounds: async () => {},
      setVisible: async (visible: boolean) => void Object.assign(own, { visible }),
      /** Whoever only keeps what is typed until then has the keyboard already. */
      receiveTyping: vi.fn(async (_first?: undefined, ready?: Promise<unknown>) => {
        await ready;
        return true;
      }),
    };
    return made;
  }
  const [panel, page, ui] = [view(), view(), view()];
  window.page = ui;
  const host = createWritingPanelHost({
    views: { create: async () => panel as unknown as PageView },
    frontendUrl: () => 'http://ui.test/',
    currentWindow: () => window as unknown as ShellWindow,
    selectedIn: () => undefined,
    created() {},
  });
  host.showPanel(bounds);
  await host.focusPanel(Promise.resolve());
  await vi.waitFor(() => expect(panel.state.visible).toBe(true));
  const give = (to: object) => {
    holder = to;
    return true;
  };
  give(panel);
  return { host, panel, page, ui, give, asView: page as unknown as PageView };
}

test('whoever types while a text still goes in has it in the page afterwards', async () => {
  const { host, panel, page, give, asView } = await openPanel();
  const work = Promise.withResolvers<void>();
  host.hidePanel(asView, work.promise);
  expect(panel.receiveTyping).toHaveBeenLastCalledWith(undefined, expect.any(Promise));
  page.receiveTyping.mockImplementation(async () => give(page));
  await new Promise(setImmediate);
  expect(page.receiveTyping).not.toHaveBeenCalled();
  work.resolve();
  await vi.waitFor(() => expect(panel.state.visible).toBe(false));
  expect(page.receiveTyping).toHaveBeenCalledOnce();
});

test('what is typed as a press in the panel gives the keyboard back is for the text, or for where the person has gone', async () => {
  const { host, page, ui, give, asView } = await openPanel();
  host.returnKeyboard(asView);
  expect(page.receiveTyping).toHaveBeenCalledOnce();
  give(ui);
  host.hidePanel(asView);
  expect([page, ui].map(({ receiveTyping }) => receiveTyping.mock.calls.length)).toEqual([1, 1]);
});

test('the panel keeps the keyboard until a busy page has taken it', async () => {
  vi.useFakeTimers();
  try {
    const { host, panel, page, give, asView } = await openPanel();
    const taken = Promise.withResolvers<boolean>();
    page.receiveTyping.mockReturnValue(taken.promise);
    host.hidePanel(asView);
    await vi.advanceTimersByTimeAsync(2_000);
    expect(panel.state.visible).toBe(true);
    give(page);
    await vi.advanceTimersByTimeAsync(10);
    expect(panel.state.visible).toBe(false);
  } finally {
    vi.useRealTimers();
  }
});
