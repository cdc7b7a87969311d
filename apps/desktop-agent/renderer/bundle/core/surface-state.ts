import type { SurfaceControlState, SurfaceState, SurfaceStore } from '../../contracts/surface-state.ts';
import { flushSync } from './flush-sync.ts';
import { shallowEqual } from './shallow-equal.ts';

const EMPTY: SurfaceControlState = Object.freeze({});

const stores = new Map<string, SurfaceStore>();

/**
 * The one store of a surface. The page controller writes a control's properties here and hears its events,
 * whichever component draws it and whether or not it is on the page.
 */
export const surfaceState: SurfaceState = (surface) => {
  const store = stores.get(surface) ?? createSurfaceStore(surface);
  stores.set(surface, store);
  return store;
};

function createSurfaceStore(surface: string): SurfaceStore {
  const records = new Map<string, SurfaceControlState>();
  const listeners = new Map<string, Set<() => void>>();
  const handlers = new Map<string, (event: never) => unknown>();

  const get = (id: string) => records.get(id) ?? EMPTY;

  function subscribe(id: string, listener: () => void): () => void {
    const own = listeners.get(id) ?? new Set();
    listeners.set(id, own.add(listener));
    return () => {
      own.delete(listener);
      if (own.size === 0 && listeners.get(id) === own) listeners.delete(id);
    };
  }

  function patch(id: string, fields: SurfaceControlState): void {
    if (!id) throw new Error(`A ${surface} control needs a stable id.`);
    const current = get(id);
    const next = { ...current, ...fields };
    if (shallowEqual(current, next)) return;
    if (next.classes) next.classes = Object.freeze({ ...next.classes });
    if (next.style) next.style = Object.freeze({ ...next.style });
    records.set(id, Object.freeze(next));
    flushSync(() => {
      for (const listener of [...(listeners.get(id) ?? [])]) listener();
    });
  }

  const classNames: SurfaceStore['classNames'] = (id, classes) =>
    patch(id, { classes: { ...get(id).classes, ...classes } });

  const className: SurfaceStore['className'] = (id, name, on) => classNames(id, { [name]: on });

  const on: SurfaceStore['on'] = (id, event, handler) => {
    handlers.set(`${id}:${event}`, handler);
    return () => {
      handlers.delete(`${id}:${event}`);
    };
  };

  const dispatch: SurfaceStore['dispatch'] = (id, event, payload) =>
    handlers.get(`${id}:${event}`)?.(payload as never);

  return Object.freeze({ get, subscribe, patch, classNames, className, on, dispatch });
}
