import type { HostToRuntimeMessage, RuntimeToHostMessage } from '#shared/processes/messages.ts';

/** The road to the current runtime child. */
export interface RuntimeSender {
  /** False when there is no living runtime to take the message. */
  send(message: HostToRuntimeMessage): boolean;
}

export interface RuntimeCall {
  readonly requestId: string;
  /** The HTTP verb. */
  readonly method: string;
  /** Path and query. */
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body?: unknown;
  /** Called before `settled`, never after it. */
  readonly onProgress?: (progress: unknown) => void;
  /** Called once; never when `start` answered false. */
  readonly settled: (answer: RuntimeAnswer) => void;
}

/** What a runtime route said, or why there will never be an answer. */
export type RuntimeAnswer =
  | {
      readonly status: number;
      readonly headers: Readonly<Record<string, string>>;
      readonly body?: unknown;
      readonly error?: undefined;
    }
  | { readonly error: string };

/** Every call of a runtime route that waits for its answer, whoever made it. */
export interface RuntimeCalls {
  /** False when there is no runtime: nothing was sent and nothing waits. */
  start(call: RuntimeCall): boolean;
  /** The answer may still come; nobody waits for it any more. */
  forget(requestId: string): void;
  /** Asks the runtime to stop; whether it does or not, the call's answer still arrives. */
  cancel(requestId: string): void;
  /** Cancels every call whose id begins like this. */
  cancelAll(prefix: string): void;
  /** Takes a message of the runtime; false when it is none of these calls' business. */
  receive(message: RuntimeToHostMessage): boolean;
  /** To be told as soon as the runtime has exited, before another one is started. */
  runtimeExited(): void;
}

export function createRuntimeCalls(runtime: RuntimeSender): RuntimeCalls {
  const waiting = new Map<string, RuntimeCall>();

  function start(call: RuntimeCall): boolean {
    const { requestId, method, url, headers, body } = call;
    waiting.set(requestId, call);
    const sent = runtime.send({ type: 'orvan-api:dispatch', requestId, method, url, headers, body });
    if (!sent) waiting.delete(requestId);
    return sent;
  }

  function cancel(requestId: string): void {
    if (waiting.has(requestId)) runtime.send({ type: 'orvan-api:cancel', requestId });
  }

  function cancelAll(prefix: string): void {
    for (const requestId of waiting.keys()) if (requestId.startsWith(prefix)) cancel(requestId);
  }

  function receive(message: RuntimeToHostMessage): boolean {
    if (message.type === 'orvan-api:progress') {
      waiting.get(message.requestId)?.onProgress?.(message.progress);
      return true;
    }
    if (message.type !== 'orvan-api:dispatch-result') return false;
    const { requestId, status, headers, body } = message;
    settle(requestId, { status, headers, body });
    return true;
  }

  function runtimeExited(): void {
    for (const requestId of [...waiting.keys()]) {
      settle(requestId, { error: 'The local runtime restarted before this request finished.' });
    }
  }

  function settle(requestId: string, answer: RuntimeAnswer): void {
    const call = waiting.get(requestId);
    waiting.delete(requestId);
    call?.settled(answer);
  }

  return Object.freeze({
    start,
    forget: (requestId: string) => void waiting.delete(requestId),
    cancel,
    cancelAll,
    receive,
    runtimeExited,
  });
}
