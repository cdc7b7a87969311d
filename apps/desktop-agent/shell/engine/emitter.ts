import type { Emitter, Off } from '../types/events.ts';

export interface OwnedEmitter<Events> extends Emitter<Events> {
  emit<Name extends keyof Events>(name: Name, event: Events[Name]): void;
}

export function createEmitter<Events>(): OwnedEmitter<Events> {
  const listeners = new Map<keyof Events, Set<(event: never) => void>>();

  function on<Name extends keyof Events>(name: Name, listener: (event: Events[Name]) => void): Off {
    // A function of its own, so that the same listener can be added twice and taken back once.
    const entry = (event: Events[Name]) => listener(event);
    const entries = listeners.get(name) ?? new Set();
    listeners.set(name, entries.add(entry));
    return () => void entries.delete(entry);
  }

  function emit<Name extends keyof Events>(name: Name, event: Events[Name]): void {
    for (const entry of [...(listeners.get(name) ?? [])]) {
      try {
        (entry as (event: Events[Name]) => void)(event);
      } catch (error) {
        console.error(`[Orvanta] A listener for "${String(name)}" failed:`, error);
      }
    }
  }

  return Object.freeze({ on, emit });
}
