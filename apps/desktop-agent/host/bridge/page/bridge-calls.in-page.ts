import type {
  BridgeEnvelope,
  BridgeHandshakeResult,
  BridgeNamespace,
  BridgeReply,
} from '#shared/bridge/protocol.ts';
import type { ApiDispatchResult } from '#shared/processes/api-dispatch.ts';
import type { PageConnection } from '#shell/types/index.ts';
import type { BridgeEvents } from './bridge-events.in-page.ts';

export interface BridgeCalls {
  /** The result of a host method; fails with the host's message. */
  sendCall(namespace: BridgeNamespace, method: string, args: readonly unknown[]): Promise<unknown>;
  /** Never fails, and stops nothing but calls of runtime routes. */
  sendCancel(id: string): Promise<void>;
  /** A call of a runtime route. What the transport itself has to say comes as a status of 0. */
  callRoute(resource: string, init?: RouteInit, onProgress?: unknown): Promise<ApiDispatchResult>;
}

export interface RouteInit {
  readonly method?: string;
  readonly headers?: HeadersInit;
  readonly body?: unknown;
  readonly signal?: AbortSignal | null;
}

export interface CallProtocol {
  readonly version: number;
  readonly channel: string;
  readonly progressEvent: string;
  readonly productName: string;
}

/**
 * The page's half of the request channel. It asks the host once what it offers, and refuses on its own what the
 * host would refuse anyway.
 *
 * Runs in UI pages as source text: self-contained.
 */
export function createBridgeCalls(
  connection: PageConnection,
  events: BridgeEvents,
  serializeBody: (body: unknown) => Promise<unknown>,
  protocol: CallProtocol,
): BridgeCalls {
  /** An envelope before the host has looked at it; the version is added on the way out. */
  interface PageRequest extends Pick<BridgeEnvelope, 'id' | 'kind'> {
    readonly namespace?: BridgeNamespace;
    readonly method?: string;
    readonly args?: readonly unknown[];
  }

  const { version, channel, productName } = protocol;
  const progressCallbacks = new Map<string, (progress: unknown) => void>();
  let calls = 0;
  let handshake: Promise<ReadonlySet<string>> | undefined;

  events.onBridgeEvent(protocol.progressEvent, (payload: { id: string; progress: unknown }) => {
    progressCallbacks.get(payload.id)?.(payload.progress);
  });

  async function sendCall(
    namespace: BridgeNamespace,
    method: string,
    args: readonly unknown[],
  ): Promise<unknown> {
    await requireCapability(namespace === 'api' ? 'api.call' : `orvanBrowser.${method}`);
    const reply = await send({ id: nextCallId(), kind: 'call', namespace, method, args });
    if (!reply?.ok) throw new Error(reply?.error || 'Bridge call failed.');
    return reply.result;
  }

  async function callRoute(
    resource: string,
    init: RouteInit = {},
    onProgress?: unknown,
  ): Promise<ApiDispatchResult> {
    await requireCapability('api.call');
    const argument = { headers: headersOf(init.headers), body: parsed(await serializeBody(init.body)) };
    const id = nextCallId();
    const cancel = () => void sendCancel(id);
    if (isCallback(onProgress)) progressCallbacks.set(id, onProgress);
    init.signal?.addEventListener('abort', cancel, { once: true });
    try {
      const method = `${(init.method ?? 'GET').toUpperCase()} ${resource}`;
      const answer = send<ApiDispatchResult>({
        id,
        kind: 'call',
        namespace: 'api',
        method,
        args: [argument],
      });
      if (init.signal?.aborted) cancel();
      return resultOf(await answer);
    } finally {
      init.signal?.removeEventListener('abort', cancel);
      progressCallbacks.delete(id);
    }
  }

  async function sendCancel(id: string): Promise<void> {
    await send({ id, kind: 'cancel' }).catch(() => undefined);
  }

  async function requireCapability(capability: string): Promise<void> {
    if ((await ensureCompatibleBridge()).has(capability)) return;
    throw new Error(`The installed ${productName} desktop app does not support ${capability}.`);
  }

  /**
   * Asks the host whether both speak the same protocol, once in the life of the page: one that refused goes on
   * refusing.
   */
  function ensureCompatibleBridge(): Promise<ReadonlySet<string>> {
    handshake ??= shakeHands();
    return handshake;
  }

  async function shakeHands(): Promise<ReadonlySet<string>> {
    const reply = await send<BridgeHandshakeResult>({ id: nextCallId(), kind: 'handshake' });
    if (!reply?.ok || reply.result.version !== version) {
      throw new Error(`This frontend is not compatible with the installed ${productName} desktop app.`);
    }
    return new Set(Array.isArray(reply.result.methods) ? reply.result.methods : []);
  }

  async function send<Result>(request: PageRequest): Promise<BridgeReply<Result> | undefined> {
    const reply = await connection.request(channel, { ...request, version });
    return reply as BridgeReply<Result> | undefined;
  }

  /** An id for a call. Another page may come up with the same one; the host tells them apart. */
  function nextCallId(): string {
    calls += 1;
    return `${Date.now().toString(36)}-${calls}`;
  }

  function headersOf(headers: HeadersInit = {}): Record<string, string> {
    const pairs =
      headers instanceof Headers || Array.isArray(headers) ? [...headers] : Object.entries(headers);
    return Object.fromEntries(pairs.map(([name, value]) => [String(name).toLowerCase(), String(value)]));
  }

  function parsed(body: unknown): unknown {
    if (typeof body === 'object' && body !== null) return body;
    if (typeof body !== 'string' || body === '') return undefined;
    try {
      return JSON.parse(body);
    } catch {
      return body;
    }
  }

  function resultOf(reply: BridgeReply<ApiDispatchResult> | undefined): ApiDispatchResult {
    if (reply?.ok) return reply.result;
    return { status: 0, headers: {}, body: { ok: false, error: reply?.error || 'Bridge call failed.' } };
  }

  function isCallback(value: unknown): value is (progress: unknown) => void {
    return typeof value === 'function';
  }

  return { sendCall, sendCancel, callRoute };
}
