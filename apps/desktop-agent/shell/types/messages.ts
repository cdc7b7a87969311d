import type { Off } from './events.ts';
import type { Frame } from './frame.ts';
import type { PageView } from './view.ts';

/**
 * Messages from pages. A channel has one answering handler of each kind at most.
 *
 * Values may be anything of `null`, `undefined`, booleans, numbers, big integers, texts, dates, byte arrays and
 * plain lists and records of them; each arrives as what it was.
 */
export interface Messages {
  /** Requests: the page waits for the reply without blocking. A failure reaches it as an error with its message. */
  handle(channel: string, handler: (sender: Sender, ...args: unknown[]) => unknown): Off;
  /** One-way messages. */
  on(channel: string, listener: (sender: Sender, ...args: unknown[]) => void): Off;
  /**
   * Synchronous questions: the page stands still until the value is there, so answer at once. The page always gets
   * an answer; it is `null` when nobody answers the channel or the handler fails.
   */
  answer(channel: string, handler: (sender: Sender, ...args: unknown[]) => unknown): Off;
}

/** Who sent a message, taken from the engine and never from the message. */
export interface Sender {
  readonly view: PageView;
  readonly frame: Frame;
  /** Address and origin of the document that sent it, which may have been replaced meanwhile. */
  readonly url: string;
  readonly origin: string;
}

/** A view (meaning its main frame) or a frame. */
export interface MessageTarget {
  /** To the scripts that listen on this channel in the current document; nothing happens without any. */
  send(channel: string, ...args: unknown[]): void;
}
