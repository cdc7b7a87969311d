import { useRef, useState } from 'preact/hooks';
import type { TodoRecord } from '#shared/home/contract.ts';
import { useObservableStore } from '../../core/observable-store.ts';
import { todoQueue } from './todo-queue.ts';

/** One that was deleted leaves its place empty. */
export type TodoRow = TodoRecord & { readonly isGone?: true };

/**
 * The rows of a list, which keep their places while the pointer is on it: whoever ticks off or deletes one after the
 * other aims at where the next one was. Another `choice` of rows is a new list.
 */
export function useSteadyRows(wanted: readonly TodoRecord[], choice = '') {
  const { todos } = useObservableStore(todoQueue);
  const ref = useRef<HTMLUListElement>(null);
  const last = useRef({ choice, rows: [] as readonly TodoRow[] });
  const [, sortAgain] = useState({});
  const isHeld = last.current.choice === choice && ref.current?.matches(':hover') === true;
  const held = isHeld ? last.current.rows : [];
  const rows = [
    ...wanted.filter((todo) => !held.some(({ id }) => id === todo.id)),
    ...held.map((row): TodoRow => todos.find(({ id }) => id === row.id) ?? { ...row, isGone: true }),
  ];
  last.current = { choice, rows };
  return { rows, isHeld, list: { ref, onPointerLeave: () => sortAgain({}) } };
}
