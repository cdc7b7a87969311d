import { useRef, useState } from 'preact/hooks';
import type { TodoRecord } from '#shared/home/contract.ts';
import { useObservableStore } from '../../core/observable-store.ts';
import { todoQueue } from './todo-queue.ts';

/**
 * The rows of a list that the pointer is on keep their places until it leaves: whoever ticks off one after the other
 * aims at where the next one was. Another `choice` of rows is a new list.
 */
export function useSteadyRows(wanted: readonly TodoRecord[], choice = '') {
  const { todos } = useObservableStore(todoQueue);
  const ref = useRef<HTMLUListElement>(null);
  const last = useRef({ choice, ids: [] as readonly string[] });
  const [, sortAgain] = useState({});
  const isHeld = last.current.choice === choice && ref.current?.matches(':hover');
  const heldIds = isHeld ? last.current.ids : [];
  const rows = [
    ...wanted.filter(({ id }) => !heldIds.includes(id)),
    ...heldIds.flatMap((heldId) => todos.find(({ id }) => id === heldId) ?? []),
  ];
  last.current = { choice, ids: rows.map(({ id }) => id) };
  return { rows, list: { ref, onPointerLeave: () => sortAgain({}) } };
}
