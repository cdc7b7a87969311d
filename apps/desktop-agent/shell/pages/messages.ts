import type { Messages, Off, Sender } from '../types/index.ts';
import { names } from './page-program.ts';
import { values } from './values.ts';

type Handler = (sender: Sender, ...args: unknown[]) => unknown;

export interface MessageHub extends Messages {
  /** A message from a page, as text. `reply` goes back to the document that sent it. */
  receive(text: string, sender: Sender, reply: (text: string) => void): void;
  /** A page's `prompt`: its answer when it is one of our questions, which may have to be waited for. */
  takeQuestion(text: string): Promise<string> | undefined;
}

/** Where the messages of all pages arrive. */
export function createMessageHub(): MessageHub {
  const handlers = new Map<string, Handler>();
  const answerers = new Map<string, Handler>();
  const listeners = new Map<string, Set<Handler>>();
  const questions = createQuestions();

  function receive(text: string, sender: Sender, reply: (text: string) => void): void {
    const end = text.indexOf('\n');
    const [kind, id = '', channel = ''] = text.slice(0, end).split(' ');
    const args = decodeArguments(text.slice(end + 1));
    if (!args) return;
    if (kind === 'ask') questions.answer(id, answer(channel, sender, args));
    else if (kind === 'request') void respond(channel, sender, args, id, reply);
    else for (const listener of [...(listeners.get(channel) ?? [])]) listener(sender, ...args);
  }

  async function respond(
    channel: string,
    sender: Sender,
    args: unknown[],
    id: string,
    reply: (text: string) => void,
  ): Promise<void> {
    try {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`Nobody answers "${channel}".`);
      reply(`reply ${id}\n${values.encode(await handler(sender, ...args))}`);
    } catch (error) {
      reply(`failure ${id}\n${values.encode(error instanceof Error ? error : new Error(String(error)))}`);
    }
  }

  function answer(channel: string, sender: Sender, args: unknown[]): string {
    try {
      return values.encode(answerers.get(channel)?.(sender, ...args) ?? null);
    } catch (error) {
      console.error(`[Orvanta] The question "${channel}" of a page failed:`, error);
      return 'null';
    }
  }

  return Object.freeze({
    receive,
    takeQuestion: questions.take,
    handle: (channel: string, handler: Handler) => register(handlers, channel, handler),
    answer: (channel: string, handler: Handler) => register(answerers, channel, handler),
    on(channel: string, listener: Handler): Off {
      const entry: Handler = (...args) => listener(...args);
      const entries = listeners.get(channel) ?? new Set();
      listeners.set(channel, entries.add(entry));
      return () => void entries.delete(entry);
    },
  });
}

/**
 * The arguments of a message. Undefined for nonsense, which a page can send on the channels of its own world.
 */
function decodeArguments(text: string): unknown[] | undefined {
  try {
    const args = values.decode(text);
    return Array.isArray(args) ? args : undefined;
  } catch {
    return undefined;
  }
}

/** In characters: room for the largest recording or attachment that the application's own pages send. */
const LONGEST_MESSAGE = 64 * 1024 * 1024;

/**
 * Puts the messages of one process together from their pieces. A process sends all pieces of a message in a row, so
 * only one is ever unfinished. Undefined while more is to come, and for a message that is too long.
 */
export function createPieceJoiner(
  longest = LONGEST_MESSAGE,
): (contextId: number, piece: string) => string | undefined {
  let unfinished: { readonly contextId: number; text: string | undefined } | undefined;
  return (contextId, piece) => {
    const isLast = piece.startsWith('.');
    if (!isLast && !piece.startsWith('+')) {
      unfinished = undefined;
      return piece;
    }
    const before = unfinished?.contextId === contextId ? unfinished.text : '';
    const fits = before !== undefined && before.length + piece.length - 1 <= longest;
    const text = fits ? before + piece.slice(1) : undefined;
    unfinished = isLast ? undefined : { contextId, text };
    return isLast ? text : undefined;
  };
}

function register(table: Map<string, Handler>, channel: string, handler: Handler): Off {
  if (table.has(channel)) throw new Error(`"${channel}" has a handler already.`);
  table.set(channel, handler);
  return () => {
    if (table.get(channel) === handler) table.delete(channel);
  };
}

const MOST_QUESTIONS = 50;

/** How long a question may wait for its message, which comes at about the same time. */
const LOST_AFTER_MS = 1_000;

interface Questions {
  answer(id: string, text: string): void;
  take(text: string): Promise<string> | undefined;
}

/**
 * Brings together the two halves of a page's questions. A page asks in two ways at once: the message says
 * what, and a question of the engine's keeps the page waiting. They travel on different roads, so either may
 * come first.
 */
function createQuestions(): Questions {
  const open = new Map<string, PromiseWithResolvers<string>>();

  function question(id: string): PromiseWithResolvers<string> {
    const known = open.get(id) ?? Promise.withResolvers<string>();
    open.set(id, known);
    const [oldest] = open.keys();
    if (open.size > MOST_QUESTIONS && oldest !== undefined) open.delete(oldest);
    return known;
  }

  return {
    answer: (id, text) => question(id).resolve(text),
    take(text) {
      if (!text.startsWith(names.askMark)) return undefined;
      // Kept, because a page whose request was cut off by a navigation asks the same again in the other way.
      const asked = question(text.slice(names.askMark.length));
      // The engine can lose what a page says while it is being left, and a page that waits can never be left. What has
      // arrived while this process was busy is heard before.
      setTimeout(() => setImmediate(() => asked.resolve('null')), LOST_AFTER_MS).unref();
      return asked.promise;
    },
  };
}
