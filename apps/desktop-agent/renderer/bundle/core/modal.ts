import type { RefObject } from 'preact';
import { useLayoutEffect } from 'preact/hooks';

/** What the person works in. The window's own buttons, news and whatever floats stay within reach. */
const WORKSPACE =
  '.side-rail, .sidebar-head > [data-island="sidebar-controls"], .workspace, .internal-document';

const open = new Set<HTMLElement>();

/** Makes what lies behind a modal dialog `inert`: no click, key or focus of a script gets there while it is open. */
export function useModal(dialog: RefObject<HTMLElement | null>, isOpen = true): void {
  useLayoutEffect(() => {
    const element = dialog.current;
    if (!isOpen || !element) return;
    open.add(element);
    updateWorkspace(element.ownerDocument);
    return () => {
      open.delete(element);
      updateWorkspace(element.ownerDocument);
    };
  }, [isOpen]);
}

function updateWorkspace(page: Document): void {
  const dialogs = [...open].filter(({ ownerDocument }) => ownerDocument === page);
  for (const part of page.querySelectorAll<HTMLElement>(WORKSPACE))
    part.inert = dialogs.length > 0 && !dialogs.some((dialog) => part.contains(dialog));
}
