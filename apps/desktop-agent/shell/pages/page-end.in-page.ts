/*
 * Gives scripts in the page's world a connection made of custom events on a detached text node.
 * The node is handed over once, as the relatedTarget of a greeting event; after that, texts go out
 * as tell, ask or ask-unseen events and come back as answer and receive events. Each text is a
 * head line, a newline and the encoded values. Replies find their promise by id, while an ask gets
 * its answer through a shared variable before its dispatch returns.
 */
import type { PageConnection } from '../types/index.ts';
import type { Base64, ValueCodec } from './values.in-page.ts';

/**
 * The messages' end for scripts in the page's own world. Everything goes through the isolated end of the same
 * document, over a node that the page cannot reach.
 */
export function createPageEnd(greeting: string, createCodec: (base64: Base64) => ValueCodec): PageEnd {
  type Native = { toBase64(): string };
  // All taken before the page's first script, which may replace them.
  const PageEvent = CustomEvent;
  const toBase64 = (Uint8Array.prototype as unknown as Native).toBase64;
  const { fromBase64 } = Uint8Array as unknown as { fromBase64(text: string): Uint8Array };
  const node = document.createTextNode('');
  const dispatch = node.dispatchEvent.bind(node);
  const listen = node.addEventListener.bind(node);
  const readDetail = Object.getOwnPropertyDescriptor(CustomEvent.prototype, 'detail')?.get as () => string;
  const { apply } = Reflect;

  const codec = createCodec({
    encode: (bytes) => apply(toBase64, bytes, []) as string,
    decode: (text) => apply(fromBase64, Uint8Array, [text]) as Uint8Array,
  });
  const listeners = new Map<string, Set<(...args: unknown[]) => void>>();
  const waiting = new Map<string, { resolve: (value: unknown) => void; reject: (error: unknown) => void }>();
  let answer: string | null = null;
  // Questions of all documents meet in the host.
  const documentId = Math.random().toString(36).slice(2);
  // Requests and asks share this count, so an ask after the request page1 ends in 2.
  let lastId = 0;

  const tell = (text: string) => void dispatch(new PageEvent('tell', { detail: text }));

  function ask(way: 'ask' | 'ask-unseen', channel: string, args: unknown[]): unknown {
    const id = `page-${documentId}-${++lastId}`;
    const text = `ask ${id} ${channel}\n${codec.encode(args)}`;
    // Cleared first, so that an ask without an answer gives null and not the answer to an earlier
    // one.
    answer = null;
    // Listeners run before dispatch returns, so the answer has to be there by the next line.
    dispatch(new PageEvent(way, { detail: text }));
    return answer === null ? null : codec.decode(answer);
  }

  listen('answer', (event) => {
    answer = apply(readDetail, event, []);
  });
  listen('receive', (event) => {
    const text = apply(readDetail, event, []) as string;
    const end = text.indexOf('\n');
    const [kind, name = ''] = text.slice(0, end).split(' ');
    if (kind === 'event') {
      const entries = listeners.get(name);
      if (!entries?.size) return;
      const args = codec.decode(text.slice(end + 1)) as unknown[];
      // Goes over a copy, so that a listener added meanwhile waits for the next event.
      for (const listener of [...entries]) listener(...args);
      return;
    }
    const request = waiting.get(name);
    waiting.delete(name);
    const value = codec.decode(text.slice(end + 1));
    if (kind === 'reply') request?.resolve(value);
    else request?.reject(value);
  });
  // Comes after both listeners stand, since whoever takes the node may use it at once.
  document.dispatchEvent(new MouseEvent(greeting, { relatedTarget: node }));

  return {
    codec,
    node: { dispatch, listen },
    connection: {
      mainFrame: window === window.top,
      send: (channel, ...args) => tell(`send - ${channel}\n${codec.encode(args)}`),
      request(channel, ...args) {
        const id = `page${++lastId}`;
        return new Promise((resolve, reject) => {
          const message = `request ${id} ${channel}\n${codec.encode(args)}`;
          // Stored after encoding, so that arguments that can't be encoded reject the promise and
          // leave no entry, and before telling, so that even an immediate reply finds it.
          waiting.set(id, { resolve, reject });
          tell(message);
        });
      },
      ask: (channel, ...args) => ask('ask', channel, args),
      askUnseen: (channel, ...args) => ask('ask-unseen', channel, args),
      on(channel, listener) {
        // A wrapper for each call lets the same function be added twice and taken off one at a
        // time.
        const entry = (...args: unknown[]) => listener(...args);
        const entries = listeners.get(channel) ?? new Set();
        listeners.set(channel, entries.add(entry));
        return () => void entries.delete(entry);
      },
    },
  };
}

export interface PageEnd {
  readonly codec: ValueCodec;
  readonly connection: PageConnection;
  /** The way to the isolated end, for the shell's own scripts. */
  readonly node: {
    readonly dispatch: (event: Event) => boolean;
    readonly listen: (name: string, listener: (event: Event) => void) => void;
  };
}
