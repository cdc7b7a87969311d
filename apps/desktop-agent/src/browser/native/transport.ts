import type { ConnectOverCDPTransport } from 'playwright-core';
import { WebSocket } from 'ws';

import { membersOf, textOf } from '#shared/checks.ts';
import { hasUserInfo } from '#shared/web/web-url.ts';

export interface NativeBrowserTransport extends ConnectOverCDPTransport {
  /**
   * Tells the library of the pages, and answers how many there are. Told while it connects, the library would wait
   * for every one of them, and a single tab that hangs or shows a dialog would keep the agent from all others.
   */
  announcePages(): number;
}

interface ProtocolMessage {
  readonly id?: number;
  readonly method?: string;
  readonly sessionId?: string;
  readonly params?: {
    readonly sessionId?: string;
    readonly targetInfo?: { readonly type?: string };
    readonly waitForDebuggerOnStart?: boolean;
    readonly filter?: unknown;
  };
}

const LOOPBACK_HOSTS = new Set(['127.0.0.1', 'localhost', '[::1]']);
const RELEASED_TARGETS = new Set([
  'page',
  'iframe',
  'worker',
  'service_worker',
  'shared_worker',
  'background_page',
  'webview',
]);

/**
 * The call by which the library would make every tab believe that it is looked at. Only leased pages are: see
 * `render-lease.ts`.
 */
const PRETEND_FOCUS = 'Emulation.setFocusEmulationEnabled';

/** Connects to the host's page-debugging endpoint. Its messages are never logged: they hold private pages. */
export async function createNativeBrowserTransport(
  endpoint: string,
  { timeoutMs = 10_000 } = {},
): Promise<NativeBrowserTransport> {
  const socket = await openSocket(await socketAddress(endpoint, timeoutMs), timeoutMs);
  const pendingReleases = new Set<number>();
  /** Sessions that the library got without asking. Those it opens on our behalf may pretend focus. */
  const pageSessions = new Set<string>();
  /** Sessions that asked for workers to be held back: see `holdNewWorkers` in `write-barrier.ts`. */
  const holdingSessions = new Set<string>();
  let unannounced: ProtocolMessage[] | null = [];
  let lastReleaseId = 0;
  let closed = false;

  const transport: NativeBrowserTransport = {
    send(message: ProtocolMessage) {
      if (closed) throw new Error('Native browser connection is closed.');
      const { id, method, sessionId = '' } = message;
      if (method === PRETEND_FOCUS && pageSessions.has(sessionId)) {
        queueMicrotask(() => deliver({ id, sessionId, result: {} }));
      } else {
        if (holdsWorkers(message)) holdingSessions.add(sessionId);
        socket.send(JSON.stringify(nativeBrowserCommand(message)));
      }
    },
    close: disconnect,
    announcePages() {
      const events = unannounced ?? [];
      unannounced = null;
      for (const event of events) deliver(event);
      return pageSessions.size;
    },
  };

  function receive(message: ProtocolMessage): void {
    if (message.id !== undefined && pendingReleases.delete(message.id)) return;
    const { method, sessionId, params } = message;
    if (method === 'Target.attachedToTarget' && !holdingSessions.has(sessionId ?? '')) {
      // The library first says what it wants to judge of a worker's requests.
      if (params?.targetInfo?.type === 'worker') return void releaseAfter(message);
      release(message);
    }
    if (method && !sessionId) {
      if (method === 'Target.attachedToTarget') pageSessions.add(textOf(params?.sessionId));
      if (method === 'Target.detachedFromTarget') pageSessions.delete(textOf(params?.sessionId));
      if (unannounced) return void unannounced.push(message);
    }
    deliver(message);
  }

  function releaseAfter(message: ProtocolMessage): void {
    deliver(message);
    release(message);
  }

  /**
   * Lets a new target go on. It may be held for a debugger though nobody asked for that. Our ids never meet
   * the library's.
   */
  function release({ params }: ProtocolMessage): void {
    if (!params?.sessionId || !RELEASED_TARGETS.has(textOf(params.targetInfo?.type))) return;
    const id = --lastReleaseId;
    pendingReleases.add(id);
    const { sessionId } = params;
    socket.send(JSON.stringify({ id, sessionId, method: 'Runtime.runIfWaitingForDebugger', params: {} }));
  }

  /** Gives the library a message. A failure inside of it ends its connection, not the runtime. */
  function deliver(message: object): void {
    if (closed) return;
    try {
      Promise.resolve(transport.onmessage?.(message)).catch(disconnect);
    } catch {
      disconnect();
    }
  }

  function disconnect(): void {
    if (closed) return;
    closed = true;
    pendingReleases.clear();
    socket.close();
    transport.onclose?.();
  }

  socket.on('message', (frame) => {
    try {
      if (!closed) receive(JSON.parse(String(frame)));
    } catch {
      disconnect();
    }
  });
  socket.on('close', disconnect);
  socket.on('error', disconnect);
  return transport;
}

/**
 * Whether a call has workers held back. Only the runtime itself names the kind of targets; the library wants
 * all of them.
 */
const holdsWorkers = ({ params }: ProtocolMessage) => params?.filter !== undefined;

/** The message as it leaves: no tab or frame of the user's ever waits for the runtime. */
export function nativeBrowserCommand(message: ProtocolMessage): ProtocolMessage {
  if (message.method !== 'Target.setAutoAttach' || holdsWorkers(message)) return message;
  return { ...message, params: { ...message.params, waitForDebuggerOnStart: false } };
}

async function socketAddress(endpoint: string, timeoutMs: number): Promise<URL> {
  const url = loopbackUrl(endpoint);
  if (url?.protocol === 'ws:') return url;
  if (url?.protocol !== 'http:') throw new Error('The native browser requires a loopback CDP endpoint.');

  const signal = AbortSignal.timeout(timeoutMs);
  const response = await fetch(new URL('/json/version', url), { signal, redirect: 'error' });
  if (!response.ok) throw new Error(`Native browser discovery failed (${response.status}).`);
  const found = loopbackUrl(textOf(membersOf(await response.json()).webSocketDebuggerUrl));
  if (found?.protocol === 'ws:' && found.port === url.port) return found;
  throw new Error('Native browser discovery returned an invalid endpoint.');
}

function loopbackUrl(address: string): URL | null {
  const url = URL.parse(address);
  return url && LOOPBACK_HOSTS.has(url.hostname) && !hasUserInfo(url) ? url : null;
}

function openSocket(url: URL, handshakeTimeout: number): Promise<WebSocket> {
  return new Promise((resolve, reject) => {
    // One message at a time: the library begins to listen for some events only once it has handled a reply.
    const options = { handshakeTimeout, perMessageDeflate: false, allowSynchronousEvents: false };
    const socket = new WebSocket(url, options);
    socket.once('open', () => resolve(socket));
    // Without the cause, which may tell the secret in the address.
    socket.on('error', () => reject(new Error('Native browser connection failed.')));
  });
}
