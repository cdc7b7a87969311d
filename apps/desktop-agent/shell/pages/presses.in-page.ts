import type { IsolatedEnd } from './isolated-end.in-page.ts';
import type { KeyboardLoan, ReportedKey } from './keys.in-page.ts';

/** By this the page knows a press that the host makes again: one of the person's is twice as hard. */
export const AGAIN_FORCE = 0.25;

/** Where the host finds the presses that wait. */
export interface WaitingPresses {
  /** Where the oldest one belongs now; null when what was pressed is gone. */
  take(): { readonly x: number; readonly y: number } | null;
  /** Whether the person let go of the button before that press was made again. */
  isReleased(): boolean;
}

/**
 * Holds a press of the mouse back while keys still wait that were typed before it, and tells the host of it like of
 * those. Else the rest of an address would go into the field that was pressed after it. Only the main button gives
 * a field the keyboard and nothing more.
 */
export function holdPresses(
  end: IsolatedEnd,
  channel: string,
  loanName: string,
  heldName: string,
  againForce: number,
): void {
  interface Press {
    readonly place: Element;
    readonly x: number;
    readonly y: number;
    isReleased: boolean;
  }
  const loans = window as unknown as Record<string, KeyboardLoan | null | undefined>;
  const scope = window as unknown as Record<string, WaitingPresses>;
  const waiting: Press[] = [];
  let taken: Press | undefined;
  /** The press whose further events are yet to come. */
  let held: Press | undefined;

  function down(event: PointerEvent): void {
    if (!event.isTrusted || event.button !== 0) return;
    held = undefined;
    const loan = loans[loanName];
    const keysWait = loan?.isAhead && Date.now() <= loan.until && (loan.kept > 0 || loan.hasEarlier);
    const { target: place, clientX, clientY } = event;
    if (!keysWait || event.pressure === againForce || !(place instanceof Element)) return;
    const { x, y } = place.getBoundingClientRect();
    held = { place, x: clientX - x, y: clientY - y, isReleased: false };
    waiting.push(held);
    event.stopImmediatePropagation();
    const modifiers = {
      control: event.ctrlKey,
      alt: event.altKey,
      shift: event.shiftKey,
      meta: event.metaKey,
    };
    end.send(channel, {
      type: 'keyDown',
      key: '',
      code: '',
      ...modifiers,
      isAutoRepeat: false,
      taken: false,
      rule: -1,
      stray: ++loan.kept,
      pressedAt: Date.now() - performance.now() + event.timeStamp,
      isPointer: true,
    } satisfies ReportedKey);
  }

  function hide(event: MouseEvent): void {
    if (!held || !event.isTrusted || event.button !== 0) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.type !== 'pointerup') return;
    const released = held;
    released.isReleased = true;
    // The other events of the same release follow at once.
    setTimeout(() => {
      if (held === released) held = undefined;
    });
  }

  end.listen('pointerdown', down, true);
  for (const type of ['mousedown', 'pointerup', 'mouseup', 'click', 'dblclick'] as const)
    end.listen(type, hide, true);

  scope[heldName] = {
    take() {
      taken = waiting.shift();
      if (!taken?.place.isConnected) return null;
      const { place } = taken;
      const corner = place.getBoundingClientRect();
      const [x, y] = [corner.x + taken.x, corner.y + taken.y];
      const there = document.elementFromPoint(x, y);
      return place.contains(there) || there?.contains(place) ? { x, y } : null;
    },
    isReleased: () => taken?.isReleased === true,
  };
}
