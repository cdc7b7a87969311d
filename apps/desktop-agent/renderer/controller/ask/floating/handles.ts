import type { ViewBounds as Rectangle } from '#shared/tabs/surface.ts';
import { type Edge, moveFloatingAskRect, type Room } from './geometry.ts';

const EDGES = {
  n: 'top',
  s: 'bottom',
  e: 'right',
  w: 'left',
  ne: 'top right',
  nw: 'top left',
  se: 'bottom right',
  sw: 'bottom left',
};
const KEY_DIRECTIONS = new Map([
  ['ArrowLeft', [-1, 0]],
  ['ArrowRight', [1, 0]],
  ['ArrowUp', [0, -1]],
  ['ArrowDown', [0, 1]],
]);
const KEY_STEP = { plain: 10, shifted: 40 };
const LEAST_DRAG = 3;

export interface HandleSources {
  readonly popup: Window;
  readonly bounds: () => Rectangle;
  readonly room: () => Room;
  readonly change: (rectangle: Rectangle) => void;
  /** Saves the place; false when that failed. */
  readonly commit: () => boolean;
  readonly reset: () => void;
}

interface Drag {
  readonly press: PointerEvent;
  readonly grip: Element;
  readonly edge: Edge;
  readonly start: Rectangle;
  hasMoved: boolean;
}

/** Lets pointer and keys move the floating panel by its header, and resize it by its edges. It all ends with its page. */
export function bindFloatingAskHandles({ popup, bounds, room, change, commit, reset }: HandleSources) {
  const { document: page } = popup;
  const status = Object.assign(page.createElement('p'), {
    role: 'status',
    className: 'ask-floating-status visually-hidden',
  });
  let drag: Drag | null = null;

  page.body.append(status);
  for (const [edge, words] of Object.entries(EDGES)) {
    const grip = Object.assign(page.createElement('button'), {
      className: `ask-floating-resize is-${edge}`,
      ariaLabel: `Resize Ask from ${words}`,
      title: 'Drag to resize. Arrow keys resize; Home resets.',
      tabIndex: edge === 'se' ? 0 : -1,
    });
    grip.dataset.edge = edge;
    page.body.append(grip);
  }

  /** What a press or key on this element does. The header's other controls are their own. */
  function edgeOf(target: EventTarget | null): Edge | undefined {
    const element = target as HTMLElement;
    const control = element.closest<HTMLElement>('button, a, input, textarea, select, [popover]');
    if (control)
      return control.id === 'ask-floating-move' ? 'move' : (control.dataset.edge as Edge | undefined);
    return element.closest('.browser-assistant-header') ? 'move' : undefined;
  }

  function save(): void {
    status.textContent = commit() ? 'Chat position and size saved' : 'Could not save chat position and size';
  }

  function endDrag(): Drag | null {
    const ended = drag;
    drag = null;
    if (ended?.grip.hasPointerCapture(ended.press.pointerId))
      ended.grip.releasePointerCapture(ended.press.pointerId);
    delete page.documentElement.dataset.askFloatingInteraction;
    return ended;
  }

  page.addEventListener('pointerdown', (press) => {
    const edge = edgeOf(press.target);
    if (drag || !edge || press.button !== 0 || !press.isPrimary) return;
    press.preventDefault();
    drag = { press, edge, grip: press.target as Element, start: bounds(), hasMoved: false };
    drag.grip.setPointerCapture(press.pointerId);
    page.documentElement.dataset.askFloatingInteraction = edge === 'move' ? 'move' : 'resize';
  });
  page.addEventListener('pointermove', ({ pointerId, screenX, screenY }) => {
    if (pointerId !== drag?.press.pointerId) return;
    // On the screen, because the page moves under the pointer.
    const [dx, dy] = [screenX - drag.press.screenX, screenY - drag.press.screenY];
    drag.hasMoved ||= Math.abs(dx) + Math.abs(dy) >= LEAST_DRAG;
    if (drag.hasMoved) change(moveFloatingAskRect(drag.start, room(), drag.edge, dx, dy));
  });
  for (const end of ['pointerup', 'pointercancel', 'lostpointercapture'] as const) {
    page.addEventListener(end, ({ pointerId }) => {
      if (pointerId === drag?.press.pointerId && endDrag()?.hasMoved) save();
    });
  }
  page.addEventListener('dblclick', ({ target }) => edgeOf(target) === 'move' && reset());

  function onKey(event: KeyboardEvent): void {
    if (drag && event.key === 'Escape') {
      event.stopImmediatePropagation();
      change(drag.start);
      endDrag();
      return;
    }
    const edge = edgeOf(event.target);
    const [x, y] = KEY_DIRECTIONS.get(event.key) ?? [];
    if (!edge || (x === undefined && event.key !== 'Home')) return;
    event.preventDefault();
    if (x === undefined || y === undefined) reset();
    else {
      const step = event.shiftKey ? KEY_STEP.shifted : KEY_STEP.plain;
      change(moveFloatingAskRect(bounds(), room(), edge, x * step, y * step));
      save();
    }
  }
  popup.addEventListener('keydown', onKey, { capture: true });

  return Object.freeze({ cancel: () => void endDrag() });
}
