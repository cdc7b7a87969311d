import type { Messages, PageConnection, PageView, Sender, ShellWindow, Windows } from '#shell/types/index.ts';

/** A page that can send messages and remembers what it was told. */
export interface FakePage extends Omit<PageConnection, 'mainFrame' | 'askUnseen'> {
  readonly view: PageView;
  readonly window: ShellWindow;
  readonly told: (readonly unknown[])[];
  /** The same page, asking from a frame inside it. */
  readonly subFrame: Pick<PageConnection, 'request'>;
  navigate(url: string): void;
  close(): void;
}

export interface FakePages {
  readonly shell: { readonly messages: Messages; readonly windows: Pick<Windows, 'on'> };
  /** The page of a window of its own. */
  open(url: string): FakePage;
  /** Another view in that page's window. */
  openIn(page: FakePage, url: string): FakePage;
}

/** Stands in for the shell where only the rules on messages matter, not the pages. */
export function createFakePages(): FakePages {
  const hub = createHub();
  const closedListeners: ((window: ShellWindow) => void)[] = [];
  let ids = 0;

  function open(url: string, host?: ShellWindow): FakePage {
    const state = { closed: false, url };
    const told: unknown[][] = [];
    const listeners: [channel: string, listener: (...args: unknown[]) => void][] = [];
    const mainFrame = {};
    const view = {
      id: ++ids,
      state,
      mainFrame,
      send: (channel: string, ...args: unknown[]) => {
        told.push([channel, ...args]);
        for (const [name, listener] of listeners) if (name === channel) listener(...args);
      },
    } as unknown as PageView;
    const window = host ?? ({ id: ids, page: view } as ShellWindow);
    Object.assign(view, { window });
    const senderIn = (frame: object) =>
      ({ view, frame, url: state.url, origin: new URL(state.url).origin }) as Sender;

    return {
      view,
      window,
      told,
      send: (channel, ...args) => hub.call('on', channel, senderIn(mainFrame), args),
      request: async (channel, ...args) => hub.call('handle', channel, senderIn(mainFrame), args),
      ask: (channel, ...args) => hub.call('answer', channel, senderIn(mainFrame), args),
      on: (channel, listener) => {
        listeners.push([channel, listener]);
        return () => {};
      },
      subFrame: { request: async (channel, ...args) => hub.call('handle', channel, senderIn({}), args) },
      navigate: (address) => {
        state.url = address;
      },
      close: () => {
        state.closed = true;
        for (const listener of closedListeners) listener(window);
      },
    };
  }

  const windows: Pick<Windows, 'on'> = {
    on: (_name, listener) => {
      closedListeners.push(listener);
      return () => {};
    },
  };
  return {
    shell: { messages: hub.messages, windows },
    open: (url) => open(url),
    openIn: (page, url) => open(url, page.window),
  };
}

type Handler = (sender: Sender, ...args: unknown[]) => unknown;

function createHub() {
  const handlers = new Map<string, Handler>();
  const register = (kind: keyof Messages) => (channel: string, handler: Handler) => {
    handlers.set(`${kind} ${channel}`, handler);
    return () => {};
  };
  const messages: Messages = { handle: register('handle'), on: register('on'), answer: register('answer') };

  function call(kind: keyof Messages, channel: string, sender: Sender, args: unknown[]): unknown {
    const handler = handlers.get(`${kind} ${channel}`);
    if (!handler) throw new Error(`Nobody answers ${channel}.`);
    return handler(sender, ...args);
  }

  return { messages, call };
}
