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

const openIn = (page: Document) => [...open].filter(({ ownerDocument }) => ownerDocument === page);

function updateWorkspace(page: Document): void {
  const dialogs = openIn(page);
  for (const part of page.querySelectorAll<HTMLElement>(WORKSPACE))
    part.inert = dialogs.length > 0 && !dialogs.some((dialog) => part.contains(dialog));
  if (dialogs.length > 0) page.addEventListener('keydown', passEscapeOn);
  else page.removeEventListener('keydown', passEscapeOn);
}

/**
 * Closes the open dialog by an Escape that the page itself got. A screen reader that reads a dialog leaves
 * that with the focus. Escape is meant for the dialog still.
 */
function passEscapeOn(event: KeyboardEvent): void {
  const { body } = event.currentTarget as Document;
  if (event.key !== 'Escape' || event.target !== body || event.defaultPrevented) return;
  const dialog = openIn(body.ownerDocument).at(-1);
  if (!dialog || dialog.dispatchEvent(new KeyboardEvent('keydown', event))) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}
