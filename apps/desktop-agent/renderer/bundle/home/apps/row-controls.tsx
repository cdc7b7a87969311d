// What the rows of apps and of folders share: their options menu, dragging, their keys, and what hovering opens.
import { Ellipsis, type LucideIcon } from 'lucide-preact';
import type { RefObject } from 'preact';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { menuItems } from '../../core/controls/menu-items.ts';
import { focusWhenUsable } from '../../core/keep-focus.ts';
import { useObservableStore } from '../../core/observable-store.ts';
import { openPopovers } from '../../core/popover/page-cover.ts';
import { Popover } from '../../core/popover/popover.tsx';
import { isSameRow } from './folders.ts';
import { clearRowDrag, dropPosition, moveRow, type Row, type RowList, rowDrag, stepRow } from './rows.ts';

export type MenuEntry = readonly [label: string, icon: LucideIcon, choose: () => unknown];

interface MenuPlace {
  readonly trigger: HTMLElement | null;
  /** Where the pointer asked for it. */
  readonly point?: { readonly left: number; readonly top: number };
}

export const REORDER_KEYS = 'Alt+ArrowUp Alt+ArrowDown';
const HOVER_CLOSE_MS = 180;
/**
 * How soon a drag counts as a press after all. The engine takes that for a drag as soon as the hand slips by
 * a few pixels.
 */
const SLIP_ENDS_WITHIN_MS = 500;

/** The events of a row. `line` is its own line, without the apps of a folder; `button` is what it is worked with. */
export function useRowControls(list: RowList, row: Row, button: RefObject<HTMLElement | null>) {
  const { source, mark } = useObservableStore(rowDrag);
  const [menu, setMenu] = useState<MenuPlace | null>(null);
  const draggedSince = useRef(0);
  const positionIn = (place: typeof mark) =>
    place && place !== 'ungroup' && isSameRow(place.target, row) ? place.position : undefined;
  /**
   * Where the mark for a dragged row is, also before the row is drawn anew: a pointer enters one row before
   * it leaves the other.
   */
  const markedPosition = () => positionIn(rowDrag.snapshot().mark);

  function positionAt(event: DragEvent) {
    const dragged = rowDrag.snapshot().source;
    const line = button.current;
    if (!dragged || !line) return 'refused';
    const { left, top, width, height } = line.getBoundingClientRect();
    const isAcross = !row.folderId && line.closest('[data-navigation-position="top"]');
    const fraction = isAcross ? (event.clientX - left) / width : (event.clientY - top) / height;
    const isOnFolderApps = row.kind === 'folder' && !isAcross && fraction > 1;
    return dropPosition(dragged, row, isOnFolderApps && dragged.kind === 'app' ? 0.5 : fraction);
  }

  function showPlace(event: DragEvent): void {
    const position = positionAt(event);
    if (position === 'refused' && !isSameRow(source, row)) return;
    event.stopPropagation();
    if (position === 'refused' || !position) return void rowDrag.patch({ mark: null });
    event.preventDefault();
    if (markedPosition() !== position) rowDrag.patch({ mark: { target: row, position } });
  }

  function onKeyDown(event: KeyboardEvent): void {
    const isMenuKey = event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey);
    const step = event.altKey && ({ ArrowUp: -1, ArrowDown: 1 } as const)[event.key];
    if (event.defaultPrevented || !(isMenuKey || step)) return;
    event.stopPropagation();
    if (step && !stepRow(list, row, step)) return;
    event.preventDefault();
    if (isMenuKey) setMenu({ trigger: button.current });
    // An element that is moved in the document loses the focus.
    else setTimeout(() => focusWhenUsable(button.current));
  }

  return {
    menu,
    setMenu,
    isDragging: isSameRow(source, row),
    events: {
      draggable: true,
      'data-drop-position': positionIn(mark),
      onKeyDown,
      onContextMenu(event: MouseEvent) {
        event.preventDefault();
        event.stopPropagation();
        // The key that opened the menu may bring this event, too.
        if (!menu) setMenu({ trigger: button.current, point: { left: event.clientX, top: event.clientY } });
      },
      onDragStart(event: DragEvent) {
        event.stopPropagation();
        if (!event.dataTransfer) return;
        draggedSince.current = event.timeStamp;
        event.dataTransfer.effectAllowed = 'move';
        event.dataTransfer.setData('text/plain', row.id);
        for (const popover of [...openPopovers]) {
          if (!popover.element.contains(button.current)) popover.dismiss('replaced');
        }
        rowDrag.patch({ source: row, mark: null });
      },
      // Both tell the engine whether a drop is welcome: after a quick pull the entry is all it has heard of.
      onDragEnter: showPlace,
      onDragOver: showPlace,
      onDragLeave({ relatedTarget, currentTarget }: DragEvent) {
        // A drag that is called off with Escape leaves for nowhere. Otherwise a place beside the row stays marked.
        const position = markedPosition();
        const hasLeftFolder =
          position === 'inside' && !(currentTarget as Node).contains(relatedTarget as Node);
        if (position && (!relatedTarget || hasLeftFolder)) rowDrag.patch({ mark: null });
      },
      onDrop(event: DragEvent) {
        if (!rowDrag.snapshot().source) return;
        event.preventDefault();
        finishDrag(list);
      },
      onDragEnd({ timeStamp, clientX, clientY }: DragEvent) {
        const { source, mark } = rowDrag.snapshot();
        const isOnRow = button.current?.contains(document.elementFromPoint(clientX, clientY));
        const isSlip = source && !mark && isOnRow && timeStamp - draggedSince.current < SLIP_ENDS_WITHIN_MS;
        finishDrag(list);
        if (isSlip) button.current?.click();
      },
    },
  };
}

/** Puts the row where the mark is, also when it was let go beside the list. */
function finishDrag(list: RowList): void {
  const { source, mark } = rowDrag.snapshot();
  clearRowDrag();
  if (source && mark && mark !== 'ungroup') moveRow(list, source, mark.target, mark.position);
}

type MenuState = Pick<ReturnType<typeof useRowControls>, 'menu' | 'setMenu'>;

export function OptionsButton({ name, menu, setMenu }: MenuState & { readonly name: string }) {
  return (
    <button
      type="button"
      className="ui-icon-button saved-app-options"
      aria-label={`Options for ${name}`}
      aria-haspopup="menu"
      aria-expanded={menu !== null}
      onClick={({ currentTarget }) => setMenu(menu ? null : { trigger: currentTarget })}
    >
      <Ellipsis size={16} aria-hidden="true" />
    </button>
  );
}

export function SavedAppOptionsMenu({
  menu,
  setMenu,
  label,
  entries,
}: MenuState & { readonly label: string; readonly entries: readonly MenuEntry[] }) {
  const point = useRef<HTMLSpanElement>(null);

  useLayoutEffect(() => {
    const list = point.current?.nextElementSibling;
    if (!menu || !list) return;
    menuItems(list)[0]?.focus();
    // Not when the window's page loses the focus: the web page that makes way for the menu takes it for a moment.
    const scroller = menu.trigger?.closest('#sidebar-browse-content');
    const close = () => setMenu(null);
    scroller?.addEventListener('scroll', close);
    return () => scroller?.removeEventListener('scroll', close);
  }, [menu]);

  if (!menu) return null;

  function leave(): void {
    focusWhenUsable(menu?.trigger ?? null);
    setMenu(null);
  }

  return (
    <>
      <span ref={point} className="saved-app-menu-point" style={menu.point} />
      <Popover
        open
        role="menu"
        aria-label={label}
        className="saved-app-folder-menu"
        anchor={menu.point ? point : menu.trigger}
        placement={menu.point ? 'right-start' : 'bottom-start'}
        gap={4}
        onDismiss={(reason) => (reason === 'escape' ? leave() : setMenu(null))}
      >
        {entries.map(([text, Icon, choose]) => (
          <button
            key={text}
            type="button"
            role="menuitem"
            className="ui-menu-item"
            onClick={() => {
              leave();
              choose();
            }}
          >
            <Icon size={16} aria-hidden="true" />
            {text}
          </button>
        ))}
      </Popover>
    </>
  );
}

/** Pointer events that open something after a while over it, and close it once the pointer has left for good. */
export function useHoverIntent(openAfterMs: number, onChange: (isHovered: boolean) => void) {
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const latest = useRef(onChange);
  latest.current = onChange;
  useEffect(() => () => clearTimeout(timer.current), []);

  const after = (delay: number, isHovered: boolean) => (event: PointerEvent) => {
    if (event.pointerType !== 'mouse') return;
    clearTimeout(timer.current);
    timer.current = setTimeout(() => {
      const isBusy = rowDrag.snapshot().source || document.querySelector('.saved-app-folder-menu');
      if (!isBusy) latest.current(isHovered);
    }, delay);
  };
  return { onPointerEnter: after(openAfterMs, true), onPointerLeave: after(HOVER_CLOSE_MS, false) };
}
