import type { Protocol } from 'playwright-core/types/protocol';
import type { Off } from '../types/events.ts';
import { createEmitter, type OwnedEmitter } from './emitter.ts';
import { engineGone, shellError } from './errors.ts';
import { refuseHarmfulCall } from './harmful-calls.ts';
import type { Transport } from './pipe.ts';

export type Method = keyof Protocol.CommandParameters;
export type Params<M extends Method> = Protocol.CommandParameters[M];
export type Answer<M extends Method> = Protocol.CommandReturnValues[M];
export type EventName = keyof Protocol.Events;
export type Payload<E extends EventName> = Protocol.Events[E];

/** The one road to the engine. Everything the shell asks of it goes through here. */
export interface EngineConnection {
  /** The browser as a whole. */
  readonly root: EngineSession;
  /** The session that an attach answered. */
  session(id: string): EngineSession;
  /**
   * A session for a client that speaks the protocol itself: every event goes to the listener, and events and answers
   * keep the order in which the engine gave them.
   */
  relay(id: string, listener: (event: string, payload: unknown) => void): Forward;
  /** Called once, when the engine is gone; every open call has failed with `gone` by then. */
  onLost(listener: () => void): Off;
}

/** One target as the debugging protocol sees it: the browser, a page, a frame with a process of its own, a worker. */
export interface EngineSession {
  readonly id: string;
  readonly closed: boolean;
  /** Fails when the target is gone, for whoever waits for an event that would then never come. */
  readonly gone: Promise<never>;
  send<M extends Method>(method: M, params?: Params<M>): Promise<Answer<M>>;
  on<E extends EventName>(event: E, listener: (payload: Payload<E>) => void): Off;
}

/** Sends one call on; the answer comes once. */
export type Forward = (method: string, params: object, answer: (reply: Reply) => void) => void;

export type Reply =
  { readonly result: unknown } | { readonly error: { readonly code: number; readonly message: string } };

interface OpenCall {
  readonly sessionId: string;
  readonly answer: (reply: Reply) => void;
}

interface Incoming {
  readonly id?: number;
  readonly method?: EventName;
  readonly sessionId?: string;
  readonly params?: unknown;
  readonly result?: unknown;
  readonly error?: { readonly code: number; readonly message: string };
}

/** The engine's own code for a session that is not there. */
const GONE = -32001;
const PAGE_GONE = { code: GONE, message: 'the page is gone.' };

interface OwnSession {
  readonly session: EngineSession;
  readonly events: OwnedEmitter<Protocol.Events>;
  closed: boolean;
  readonly end: (reason: Error) => void;
}

export function createConnection(transport: Transport): EngineConnection {
  const calls = new Map<number, OpenCall>();
  const sessions = new Map<string, OwnSession>();
  const relays = new Map<string, (event: string, payload: unknown) => void>();
  const lostListeners = new Set<() => void>();
  let lastId = 0;
  let lost = false;

  transport.onMessage((text) => {
    const message: Incoming = JSON.parse(text);
    if (message.id !== undefined) settle(message.id, message);
    else if (message.method) report(message.sessionId ?? '', message.method, message.params);
  });
  transport.onClose(() => {
    lost = true;
    for (const own of sessions.values()) close(own);
    failCalls(() => true);
    for (const listener of lostListeners) listener();
  });

  function settle(id: number, { error, result }: Incoming): void {
    const call = calls.get(id);
    calls.delete(id);
    call?.answer(error ? { error } : { result });
  }

  function report(sessionId: string, name: EventName, payload: unknown): void {
    if (name === 'Target.detachedFromTarget')
      forget((payload as Payload<'Target.detachedFromTarget'>).sessionId);
    sessions.get(sessionId)?.events.emit(name, payload as never);
    relays.get(sessionId)?.(name, payload);
  }

  function forget(sessionId: string): void {
    const own = sessions.get(sessionId);
    if (own) close(own);
    sessions.delete(sessionId);
    relays.delete(sessionId);
    failCalls((call) => call.sessionId === sessionId);
  }

  function close(own: OwnSession): void {
    own.closed = true;
    own.end(lost ? engineGone() : shellError('gone', 'The page is gone.'));
  }

  function failCalls(concerned: (call: OpenCall) => boolean): void {
    for (const [id, call] of calls) {
      if (!concerned(call)) continue;
      calls.delete(id);
      call.answer({ error: PAGE_GONE });
    }
  }

  function session(id: string): EngineSession {
    const known = sessions.get(id);
    if (known) return known.session;
    const events = createEmitter<Protocol.Events>();
    const { promise: gone, reject: end } = Promise.withResolvers<never>();
    // Most sessions have nobody who waits.
    gone.catch(() => {});
    const own: OwnSession = { events, closed: false, end, session: describe() };
    if (lost) close(own);
    else sessions.set(id, own);
    return own.session;

    function describe(): EngineSession {
      return Object.freeze({
        id,
        get closed() {
          return own.closed;
        },
        gone,
        on: events.on,
        send: <M extends Method>(method: M, params?: Params<M>) => send(own, id, method, params),
      });
    }
  }

  function send<M extends Method>(own: OwnSession, sessionId: string, method: M, params?: Params<M>) {
    return new Promise<Answer<M>>((resolve, reject) => {
      if (own.closed) throw callError(method, PAGE_GONE);
      post(sessionId, method, params, (reply) => {
        if ('result' in reply) resolve(reply.result as Answer<M>);
        else reject(callError(method, reply.error));
      });
    });
  }

  function post(
    sessionId: string,
    method: string,
    params: object | undefined,
    answer: OpenCall['answer'],
  ): void {
    refuseHarmfulCall(sessionId, method, params);
    const id = ++lastId;
    calls.set(id, { sessionId, answer });
    transport.send(JSON.stringify({ id, method, params, ...(sessionId && { sessionId }) }));
  }

  function relay(id: string, listener: (event: string, payload: unknown) => void): Forward {
    relays.set(id, listener);
    return (method, params, answer) => post(id, method, params, answer);
  }

  function onLost(listener: () => void): Off {
    lostListeners.add(listener);
    return () => void lostListeners.delete(listener);
  }

  function callError(method: string, { code, message }: { code: number; message: string }): Error {
    if (lost) return engineGone();
    return shellError(code === GONE ? 'gone' : 'failed', `${method}: ${message}`);
  }

  return Object.freeze({ root: session(''), session, relay, onLost });
}
