import { wait } from './wait.ts';

/** A connection to the inspector of the host's script runtime, which its command line has opened on a port. */
export interface Inspector {
  /** The value of an expression, as JSON would carry it. */
  eval(expression: string): Promise<unknown>;
  command(method: string, params?: object): Promise<Record<string, unknown>>;
  /** Hears every event of the protocol until the connection closes. */
  onEvent(listener: (event: ProtocolEvent) => void): void;
  close(): void;
}

export interface ProtocolEvent {
  readonly method: string;
  readonly params: Record<string, unknown>;
}

export interface InspectorOptions {
  /** For the inspector to answer at all. */
  readonly timeoutMs: number;
  /** For each command; without it a command waits as long as the connection lives. */
  readonly commandTimeoutMs?: number;
}

/** An answer to the request of this `id`, or without one an event. */
interface Message extends Partial<ProtocolEvent> {
  readonly id?: number;
  readonly result?: Record<string, unknown>;
  readonly error?: { readonly message: string };
}

interface Evaluation {
  readonly result?: { readonly value?: unknown };
  readonly exceptionDetails?: {
    readonly text: string;
    readonly exception?: { readonly description?: string };
  };
}

const DISCOVERY_MS = 1_000;

export async function inspector(port: number, options: InspectorOptions): Promise<Inspector> {
  const { timeoutMs, commandTimeoutMs } = options;
  const address = await wait(() => discover(port), 'Host inspector', timeoutMs);
  const socket = new WebSocket(address);
  const pending = new Map<number, PromiseWithResolvers<Record<string, unknown>>>();
  const listeners: ((event: ProtocolEvent) => void)[] = [];
  let lastId = 0;
  let isPaused = false;

  function receive({ id, method, params = {}, result = {}, error }: Message): void {
    if (method) {
      if (method === 'Debugger.paused') isPaused = true;
      if (method === 'Debugger.resumed') isPaused = false;
      for (const listener of listeners) listener({ method, params });
      return;
    }
    const request = pending.get(id ?? 0);
    pending.delete(id ?? 0);
    if (error) request?.reject(new Error(error.message));
    else request?.resolve(result);
  }

  async function command(method: string, params: object = {}): Promise<Record<string, unknown>> {
    const result = await send(method, params);
    // A debugger that is turned off lets the host go on, and no event says so.
    if (method === 'Debugger.disable') isPaused = false;
    return result;
  }

  function send(method: string, params: object): Promise<Record<string, unknown>> {
    const id = ++lastId;
    const request = Promise.withResolvers<Record<string, unknown>>();
    if (socket.readyState !== WebSocket.OPEN) return Promise.reject(new Error('The inspector is closed.'));
    pending.set(id, request);
    socket.send(JSON.stringify({ id, method, params }));
    if (commandTimeoutMs === undefined) return request.promise;
    const timer = setTimeout(() => {
      pending.delete(id);
      request.reject(new Error(`Inspector timeout: ${method}`));
    }, commandTimeoutMs);
    return request.promise.finally(() => clearTimeout(timer));
  }

  async function evaluate(expression: string): Promise<unknown> {
    // While the debugger holds the host no promise of its settles, and waiting for one would never end.
    const params = { expression, returnByValue: true, awaitPromise: !isPaused };
    const { result, exceptionDetails }: Evaluation = await command('Runtime.evaluate', params);
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result?.value;
  }

  socket.addEventListener('message', ({ data }) => receive(JSON.parse(String(data))));
  socket.addEventListener('close', () => {
    for (const request of pending.values()) request.reject(new Error('The inspector is closed.'));
    pending.clear();
  });
  await new Promise<void>((resolve, reject) => {
    socket.addEventListener('open', () => resolve(), { once: true });
    socket.addEventListener('error', () => reject(new Error('The inspector refuses the connection.')), {
      once: true,
    });
  });

  return Object.freeze({
    eval: evaluate,
    command,
    onEvent: (listener: (event: ProtocolEvent) => void) => void listeners.push(listener),
    close: () => socket.close(),
  });
}

async function discover(port: number): Promise<string> {
  const response = await fetch(`http://127.0.0.1:${port}/json/list`, {
    signal: AbortSignal.timeout(DISCOVERY_MS),
  });
  const [target] = (await response.json()) as { readonly webSocketDebuggerUrl?: string }[];
  if (!target?.webSocketDebuggerUrl) throw new Error('No script runtime is offered there.');
  return target.webSocketDebuggerUrl;
}
