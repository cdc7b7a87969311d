import type { PageView, Sender } from '#shell/types/index.ts';

/** The one for whom an operation on "the" window works: the current window's page, when there is one. */
export interface Caller {
  readonly view: PageView | undefined;
}

export type CallerHandler = (caller: Caller, ...args: unknown[]) => unknown;
export type SenderHandler = (sender: Sender, ...args: unknown[]) => unknown;

/** An operation, with what it gets to know of the page that called it over the bridge. */
export type Recording =
  /** Only the arguments. */
  | { readonly event: 'none'; readonly handler: (...args: unknown[]) => unknown }
  /** The page itself: for work that is bound to the document that asked. */
  | { readonly event: 'caller'; readonly handler: SenderHandler }
  /** The current window's page stands in for the caller. */
  | { readonly event: 'main-window'; readonly handler: CallerHandler };

/** The operations that serve the bridge's methods, by host channel. */
export interface BridgeHandlerRegistry {
  /** Recording a channel again replaces the earlier operation. */
  record(channel: string, recording: Recording): void;
  get(channel: string): SenderHandler | undefined;
}

export function createBridgeHandlerRegistry(options: {
  /** Read at every call, since the current window changes. */
  readonly getMainContents: () => PageView | undefined;
}): BridgeHandlerRegistry {
  const handlers = new Map<string, SenderHandler>();

  function record(channel: string, recording: Recording): void {
    handlers.set(channel, adapt(recording));
  }

  function adapt(recording: Recording): SenderHandler {
    switch (recording.event) {
      case 'none':
        return (_sender, ...args) => recording.handler(...args);
      case 'caller':
        return recording.handler;
      case 'main-window':
        return (_sender, ...args) => recording.handler({ view: options.getMainContents() }, ...args);
      default:
        throw new Error('Invalid bridge event mode');
    }
  }

  return Object.freeze({ record, get: (channel: string) => handlers.get(channel) });
}
