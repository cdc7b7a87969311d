import type { Off } from './events.ts';

/** Code that runs in a page before the page's own scripts. */
export type PageScript = IsolatedScript | PageWorldScript;

interface Script {
  /** Source of a self-contained function that is called with the page's end of the messages, a `PageConnection`. */
  readonly source: string;
  /** `main`: only in the view's top document. */
  readonly frames: 'main' | 'all';
}

/** Works on the same document, unseen by the page's scripts. They can neither read nor forge its messages. */
interface IsolatedScript extends Script {
  readonly world: 'isolated';
}

/** Runs among the page's own scripts and can publish globals for them. */
export interface PageWorldScript extends Script {
  readonly world: 'page';
  /**
   * The channels that it sends or listens on; no others reach this world or leave it. A page can bend whatever runs in
   * its world, so it can read everything on them and send anything: what arrives there is the page's own word.
   */
  readonly channels: readonly string[];
}

/** The page's end of the messages. A page that names its channels cannot mistype one. */
export interface PageConnection<Channel extends string = string> {
  /** Whether this document is the view's top one. */
  readonly mainFrame: boolean;
  send(channel: Channel, ...args: unknown[]): void;
  request(channel: Channel, ...args: unknown[]): Promise<unknown>;
  /** Blocks the page until the host has answered. Keys typed meanwhile arrive afterwards. */
  ask(channel: Channel, ...args: unknown[]): unknown;
  /** For strange pages: their scripts and policies notice nothing, but keys typed meanwhile are lost. */
  askUnseen(channel: Channel, ...args: unknown[]): unknown;
  on(channel: Channel, listener: (...args: unknown[]) => void): Off;
}
