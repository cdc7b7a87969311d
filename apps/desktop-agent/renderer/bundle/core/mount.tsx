import { type ComponentChildren, render } from 'preact';
import type { ObservableStore } from '../../contracts/observable.ts';
import { flushSync } from './flush-sync.ts';
import { createObservableStore } from './observable-store.ts';

/**
 * A store that is drawn into the element of this id: now, and after every change before the change returns. Without
 * the element it is only a store.
 */
export function mountStore<State extends object>(
  rootId: string,
  initial: State,
  draw: (state: State) => ComponentChildren,
): ObservableStore<State> {
  const store = createObservableStore(initial);
  const root = document.getElementById(rootId);
  const redraw = () => root && flushSync(() => render(draw(store.snapshot()), root));
  store.subscribe(redraw);
  redraw();
  return store;
}
