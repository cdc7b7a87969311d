import type { Off } from './events.ts';

/** Code that runs in a page before the page's own scripts. */
export interface PageScript {
  /**
   * Source of a function that is called with the page's end of the messages, a `PageConnection`. It must be
   * self-contained. The page itself never gets hold of the connection unless the script hands it out.
   */
  readonly source: string;
  /** `page`: can publish globals for the page. `isolated`: same document, unseen by the page's scripts. */
  readonly world: 'page' | 'isolated';
  /** `main`: only in the view's top document. */
  readonly frames: 'main' | 'all';
}

/** The page's end of the messages. */
export interface PageConnection {
  /** Whether this document is the view's top one. */
  readonly mainFrame: boolean;
  send(channel: string, ...args: unknown[]): void;
  request(channel: string, ...args: unknown[]): Promise<unknown>;
  /** Blocks the page until the host has answered. Keys typed meanwhile arrive afterwards. */
  ask(channel: string, ...args: unknown[]): unknown;
  /** For strange pages: their scripts and policies notice nothing, but keys typed meanwhile are lost. */
  askUnseen(channel: string, ...args: unknown[]): unknown;
  on(channel: string, listener: (...args: unknown[]) => void): Off;
}
