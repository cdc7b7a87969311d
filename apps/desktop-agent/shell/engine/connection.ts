import type { Protocol } from 'playwright-core/types/protocol';
import type { Off } from '../types/events.ts';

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
  /** Called once, when the engine is gone; every open call has failed with `gone` by then. */
  onLost(listener: () => void): Off;
}

/** One target as the debugging protocol sees it: the browser, a page, a frame with a process of its own, a worker. */
export interface EngineSession {
  readonly id: string;
  readonly closed: boolean;
  send<M extends Method>(method: M, params?: Params<M>): Promise<Answer<M>>;
  on<E extends EventName>(event: E, listener: (payload: Payload<E>) => void): Off;
}
