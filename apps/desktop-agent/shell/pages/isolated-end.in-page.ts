import type { Off, PageConnection } from '../types/index.ts';
import type { Base64, ValueCodec } from './values.in-page.ts';

export interface IsolatedEndSettings {
  /** Name of the host's binding; only this world has it. */
  readonly binding: string;
  /** Under which the host finds `receive` in this world. */
  readonly receiver: string;
  readonly pieceLength: number;
  /** Tells the host's own questions from a page's `prompt`. */
  readonly askMark: string;
  readonly askPath: string;
  /** Event by which the scripts in the page's own world make themselves known. */
  readonly greeting: string;
}

/** What the shell's own scripts in this world get beside the connection. */
export interface IsolatedEnd extends PageConnection {
  readonly codec: ValueCodec;
  /** Speaks with the end in the page's own world without the page noticing; undefined when there is none. */
  pageEnd(): EventTarget | undefined;
  /** Listens on the window for good: `document.open()`, with which editors fill their frames, drops all listeners. */
  listen<Type extends keyof WindowEventMap>(
    type: Type,
    listener: (event: WindowEventMap[Type]) => unknown,
    options?: boolean | AddEventListenerOptions,
  ): void;
  /** Runs when a script has changed the whole document. What happened in the same script was heard by no listener. */
  onRewritten(listener: () => void): void;
}

/**
 * The page's end of the messages, in a world that the page's scripts cannot see. It also carries the messages of the
 * scripts that run in the page's own world: they meet on a node that belongs to no document, which only the two of
 * them hold. The page can bend those scripts, so only `pageChannels` are passed on, in either direction.
 */
export function createIsolatedEnd(
  settings: IsolatedEndSettings,
  pageChannels: readonly string[],
  createCodec: (base64: Base64) => ValueCodec,
): IsolatedEnd {
  type Native = { toBase64(): string };
  const scope = window as unknown as Record<string, (text: string, more?: boolean) => void>;
  const codec = createCodec({
    encode: (bytes) => (bytes as unknown as Native).toBase64(),
    decode: (text) => (Uint8Array as unknown as { fromBase64(text: string): Uint8Array }).fromBase64(text),
  });
  const binding = scope[settings.binding] as (text: string) => void;
  const listeners = new Map<string, Set<(...args: unknown[]) => void>>();
  const waiting = new Map<string, { resolve: (value: unknown) => void; reject: (error: unknown) => void }>();
  let page: EventTarget | undefined;
  // Questions of all documents meet in the host.
  const documentId = Math.random().toString(36).slice(2);
  let lastId = 0;

  /**
   * Sends a text to the host. Long ones go in pieces, which is much quicker. `+` says that more will come, `.` that
   * this is the last one.
   */
  function tellHost(text: string): void {
    let start = 0;
    for (; text.length - start > settings.pieceLength; start += settings.pieceLength)
      binding(`+${text.slice(start, start + settings.pieceLength)}`);
    binding(start === 0 ? text : `.${text.slice(start)}`);
  }

  /** Waits in this page until the host has answered; null when no answer can be had. */
  function askHost(id: string, message: string, unseen: boolean): string | null {
    tellHost(message);
    const question = `${settings.askMark}${id}`;
    // While a prompt is open the engine drops every key, and full screen ends. Only a request can be noticed in the page.
    return unseen && !document.fullscreenElement
      ? (prompt(question) ?? askByRequest(question))
      : (askByRequest(question) ?? prompt(question));
  }

  function ask(channel: string, args: unknown[], unseen: boolean): unknown {
    const id = `own-${documentId}-${++lastId}`;
    const answer = askHost(id, `ask ${id} ${channel}\n${codec.encode(args)}`, unseen);
    return answer === null ? null : codec.decode(answer);
  }

  function askByRequest(question: string): string | null {
    try {
      const request = new XMLHttpRequest();
      request.open('POST', settings.askPath, false);
      request.send(question);
      return request.status === 200 ? request.responseText : null;
    } catch {
      return null;
    }
  }

  function on(channel: string, listener: (...args: unknown[]) => void): Off {
    const entry = (...args: unknown[]) => listener(...args);
    const entries = listeners.get(channel) ?? new Set();
    listeners.set(channel, entries.add(entry));
    return () => void entries.delete(entry);
  }

  let unfinished = '';
  scope[settings.receiver] = (piece, more) => {
    unfinished += piece;
    if (more) return;
    const text = unfinished;
    unfinished = '';
    const end = text.indexOf('\n');
    const [kind, name = ''] = text.slice(0, end).split(' ');
    if (kind !== 'event') {
      if (name.startsWith('page')) page?.dispatchEvent(new CustomEvent('receive', { detail: text }));
      else settle(name, kind === 'reply', text.slice(end + 1));
      return;
    }
    if (pageChannels.includes(name)) page?.dispatchEvent(new CustomEvent('receive', { detail: text }));
    const entries = listeners.get(name);
    if (!entries?.size) return;
    const args = codec.decode(text.slice(end + 1)) as unknown[];
    for (const listener of [...entries]) listener(...args);
  };

  function settle(id: string, succeeded: boolean, payload: string): void {
    const request = waiting.get(id);
    waiting.delete(id);
    const value = codec.decode(payload);
    if (succeeded) request?.resolve(value);
    else request?.reject(value);
  }

  /** A message from the page's world, unless it names a channel or an id that is not that world's. */
  function fromPage(event: Event): { id: string; text: string } | undefined {
    const text: unknown = (event as CustomEvent).detail;
    if (typeof text !== 'string') return undefined;
    const [, id = '', channel] = /^(?:send|request|ask) (-|page[\w-]{1,40}) (\S+)\n/.exec(text) ?? [];
    return channel !== undefined && pageChannels.includes(channel) ? { id, text } : undefined;
  }

  document.addEventListener(
    settings.greeting,
    (event) => {
      event.stopImmediatePropagation();
      const node = (event as MouseEvent).relatedTarget as EventTarget;
      page = node;
      node.addEventListener('tell', (told) => {
        const message = fromPage(told);
        if (message) tellHost(message.text);
      });
      for (const way of ['ask', 'ask-unseen'])
        node.addEventListener(way, (asked) => {
          const message = fromPage(asked);
          const detail = message ? askHost(message.id, message.text, way === 'ask-unseen') : null;
          node.dispatchEvent(new CustomEvent('answer', { detail }));
        });
    },
    { once: true, capture: true },
  );

  /** What adds our listeners again. Adding one that is still there changes nothing. */
  const listenings: (() => void)[] = [];
  new MutationObserver(() => {
    for (const add of listenings) add();
    page?.dispatchEvent(new CustomEvent('rewritten'));
  }).observe(document, { childList: true });

  return {
    codec,
    mainFrame: window === window.top,
    pageEnd: () => page,
    listen(type, listener, options) {
      const add = () => addEventListener(type, listener, options);
      listenings.push(add);
      add();
    },
    onRewritten: (listener) => void listenings.push(listener),
    send: (channel, ...args) => tellHost(`send - ${channel}\n${codec.encode(args)}`),
    request(channel, ...args) {
      const id = `own${++lastId}`;
      return new Promise((resolve, reject) => {
        const message = `request ${id} ${channel}\n${codec.encode(args)}`;
        waiting.set(id, { resolve, reject });
        tellHost(message);
      });
    },
    ask: (channel, ...args) => ask(channel, args, false),
    askUnseen: (channel, ...args) => ask(channel, args, true),
    on,
  };
}
