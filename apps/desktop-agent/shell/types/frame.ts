import type { MessageTarget } from './messages.ts';
import type { PageView } from './view.ts';

/** One document's place in a page. It stays the same over navigations until it is removed. */
export interface Frame extends FrameScripting, MessageTarget {
  readonly id: string;
  readonly view: PageView;
  readonly parent: Frame | undefined;
  readonly url: string;
  /** As the engine gives it: `null` for an opaque origin. */
  readonly origin: string;
  readonly name: string;
  readonly detached: boolean;
  /**
   * Calls a self-contained function among the page's own scripts with all living objects of a class, which the engine
   * finds wherever the page keeps them. That takes a moment of the page's time.
   */
  callWithAll<Instance, Args extends unknown[]>(
    className: string,
    script: (instances: readonly Instance[], ...args: Args) => void,
    args: Args,
  ): Promise<void>;
}

/** Runs code in the document that is there now. Values travel like those of messages. */
export interface FrameScripting {
  /** The value of an expression; a promise is waited for. Fails with the script's own error message. */
  evaluate(expression: string, options?: ScriptOptions): Promise<unknown>;
  /** Calls a self-contained function: it sees its arguments and the page, nothing of the module it stands in. */
  call<Args extends unknown[], Result>(
    script: (...args: Args) => Result,
    args: Args,
    options?: ScriptOptions,
  ): Promise<Awaited<Result>>;
}

export interface ScriptOptions {
  /** `page`: among the page's own scripts. `isolated` (unless told otherwise): same document, unseen by them. */
  readonly world?: 'page' | 'isolated';
  /** Fails with `timeout` after this long; the script may go on running. */
  readonly timeoutMs?: number;
  readonly userGesture?: boolean;
}
