import { useEffect, useState } from 'preact/hooks';
import type { Space } from '#shared/home/contract.ts';
import type { SidebarHandlers } from '../../../contracts/home/sidebar.ts';
import { clearRowDrag, rowDrag } from '../apps/rows.ts';
import { appDropLabel, dropAppOnSpace } from './placing.ts';

function draggedItem() {
  const { source } = rowDrag.snapshot();
  return source?.kind === 'app' ? source.item : null;
}

/** Makes the buttons of Spaces take a dragged tab or app. `onDragEnd` hears the end of any drag. */
export function useSpaceDropTargets(handlers: SidebarHandlers | undefined, onDragEnd: () => void) {
  const [marked, setMarked] = useState<{ readonly spaceId: string; readonly label: string } | null>(null);

  useEffect(() => {
    function end(): void {
      setMarked(null);
      onDragEnd();
    }
    document.addEventListener('dragend', end, true);
    return () => document.removeEventListener('dragend', end, true);
  }, []);

  function labelFor(space: Space): string {
    const item = draggedItem();
    if (item) return appDropLabel(item, space);
    return handlers?.draggedTab()?.canMove ? 'Move here' : '';
  }

  function mark(event: DragEvent, space: Space): void {
    const label = labelFor(space);
    if (!label) return;
    event.preventDefault();
    if (draggedItem()) rowDrag.patch({ mark: null });
    if (marked?.spaceId !== space.id) setMarked({ spaceId: space.id, label });
  }

  async function drop(event: DragEvent, space: Space): Promise<void> {
    const item = draggedItem();
    if (!handlers || !(item ? labelFor(space) : handlers.draggedTab())) return;
    event.preventDefault();
    event.stopPropagation();
    setMarked(null);
    onDragEnd();
    if (!item) return void handlers.dropTab(space.id);
    clearRowDrag();
    if (await dropAppOnSpace(item, space)) handlers.openSpace(space.id);
  }

  return {
    isDragging: () => Boolean(draggedItem() || handlers?.draggedTab()?.canMove),
    propsFor: (space: Space) => ({
      'data-drop-label': marked?.spaceId === space.id ? marked.label : undefined,
      onDragEnter: (event: DragEvent) => mark(event, space),
      onDragOver: (event: DragEvent) => mark(event, space),
      onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
        if (!(currentTarget as Node).contains(relatedTarget as Node))
          setMarked((now) => (now?.spaceId === space.id ? null : now));
      },
      onDrop: (event: DragEvent) => void drop(event, space),
    }),
  };
}
