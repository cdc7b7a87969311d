import type { TabStripRenderState } from '../../../../contracts/tabs/chrome/tab-strip.ts';
import { prefersReducedMotion } from '../../../../page/utilities/reduced-motion.ts';

/** How the tabs stand in a strip that may be too short for them. */
export interface Overflow {
  readonly overflows: boolean;
  readonly atStart: boolean;
  readonly atEnd: boolean;
  /** How many tabs are not wholly in sight. */
  readonly hidden: number;
}

export interface TabWidths {
  readonly min: number;
  readonly max: number;
  readonly divider: number;
}

export const NO_OVERFLOW: Overflow = Object.freeze({
  overflows: false,
  atStart: true,
  atEnd: true,
  hidden: 0,
});

const KEPT_WIDTH = '--browser-tab-close-session-width';
const GLIDE = 'browser-tab-reorder';

export const activeTabId = ({ tabs }: TabStripRenderState) => tabs.find((tab) => tab.isActive)?.id;

/** What the strip measures and moves itself: the tabs' width, what is scrolled into sight, the focus and the glide. */
export function createStripLayout(list: HTMLElement, showOverflow: (overflow: Overflow) => unknown) {
  const scroller = list.firstElementChild as HTMLElement;
  const items = () => [...scroller.querySelectorAll<HTMLElement>('.browser-tab')];
  const itemOf = (id: string | undefined) => items().find((item) => item.dataset.browserPageId === id);
  const closeRun = createCloseRun(list, items);
  let keptInSight: string | undefined;
  let lastActiveId: string | undefined;

  function fitTabs(): void {
    const count = items().length;
    list.style.setProperty('--browser-tab-count', String(count));
    list.dataset.empty = String(count === 0);
    // To the fraction of a pixel: what rounding takes from one layout it gives to the next, and the tabs never come to
    // rest.
    const room = list.getBoundingClientRect().width + freeRoomBeside(list);
    const width = tabWidth(count, room, tabWidthsOf(list));
    list.style.setProperty('--browser-tab-layout-width', `${width}px`);
  }

  function scrollIntoSight(): void {
    const target = keptInSight && itemOf(keptInSight)?.getBoundingClientRect();
    if (!target) return;
    const { left, right } = scroller.getBoundingClientRect();
    const offset = scroller.scrollLeft;
    if (target.left < left) scroller.scrollLeft -= left - target.left;
    else if (target.right > right) {
      const wanted = offset + target.right - right;
      const starts = items().map((item) => offset + item.getBoundingClientRect().left - left);
      scroller.scrollLeft = starts.find((start) => start >= wanted - 0.5) ?? wanted;
    }
  }

  /**
   * Whether tabs are on their way to a new width. They say nothing of whether they will fit, so their arrival is waited
   * for.
   */
  function isResizing(): boolean {
    const motions = scroller.getAnimations?.({ subtree: true }) ?? [];
    return motions.some((motion) => 'transitionProperty' in motion && motion.transitionProperty === 'width');
  }

  function measureOverflow(): void {
    if (isResizing()) return;
    const { scrollLeft, scrollWidth, clientWidth } = scroller;
    // The controls take room from the tabs: were that not counted, they would keep themselves there.
    const gap = Number.parseFloat(getComputedStyle(list.parentElement ?? list).columnGap) || 0;
    const controls = [
      ...(list.ownerDocument.getElementById('browser-tab-overflow-controls')?.children ?? []),
    ];
    const taken = controls.reduce((sum, control) => sum + control.getBoundingClientRect().width + gap, 0);
    if (scrollWidth <= clientWidth + taken + 1) return void showOverflow(NO_OVERFLOW);
    const { left, right } = scroller.getBoundingClientRect();
    const places = items().map((item) => item.getBoundingClientRect());
    showOverflow({
      overflows: true,
      atStart: scrollLeft <= 1,
      atEnd: scrollLeft + clientWidth >= scrollWidth - 1,
      hidden: places.filter((place) => place.left < left - 1 || place.right > right + 1).length,
    });
  }

  function layOut(): void {
    fitTabs();
    scrollIntoSight();
    measureOverflow();
  }

  function followWithFocus(activeId: string | undefined): void {
    if (!list.ownerDocument.activeElement?.matches('.browser-tab > .browser-tab-open')) return;
    itemOf(activeId)?.querySelector<HTMLElement>('.browser-tab-open')?.focus({ preventScroll: true });
  }

  /** Slides the tabs that a dragged one has passed to their new places. */
  function glide(before: TabStripRenderState, draggingId: string): void {
    const now = items();
    for (const item of now)
      for (const running of item.getAnimations()) if (running.id === GLIDE) running.cancel();
    const style = getComputedStyle(list);
    const duration = Number.parseFloat(style.getPropertyValue('--motion-fast')) || 140;
    const easing = style.getPropertyValue('--ease-out') || 'ease-out';
    for (const item of now.filter(({ dataset }) => dataset.browserPageId !== draggingId)) {
      const formerPlace = now[before.tabs.findIndex(({ id }) => id === item.dataset.browserPageId)];
      const offset = formerPlace ? formerPlace.offsetLeft - item.offsetLeft : 0;
      if (Math.abs(offset) >= 0.5)
        item.animate({ translate: [`${offset}px`, '0px'] }, { id: GLIDE, duration, easing });
    }
  }

  // On the next frame: laying out changes the size that is observed.
  let frame = 0;
  function layOutSoon(): void {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(layOut);
  }
  if (typeof ResizeObserver === 'function') {
    const row = list.parentElement ?? list;
    let rowWidth = row.clientWidth;
    const sizes = new ResizeObserver(() => {
      // In a window of another width nobody finds the place that they had scrolled to.
      if (row.clientWidth !== rowWidth) keptInSight ??= lastActiveId;
      rowWidth = row.clientWidth;
      layOutSoon();
    });
    for (const observed of [row, scroller]) sizes.observe(observed);
  }
  scroller.addEventListener('scroll', measureOverflow, { passive: true });
  for (const end of ['transitionend', 'transitioncancel'] as const)
    scroller.addEventListener(end, ({ propertyName }) => propertyName === 'width' && layOutSoon());

  return Object.freeze({
    beforeRender: closeRun.beforeRender,
    afterRender(before: TabStripRenderState, now: TabStripRenderState) {
      closeRun.afterRender(now);
      const order = (state: TabStripRenderState) => state.tabs.map(({ id }) => id).join(' ');
      const activeId = activeTabId(now);
      lastActiveId = activeId;
      const hasSwitched = activeId !== activeTabId(before);
      if (!hasSwitched && order(before) === order(now) && before.draggingId === now.draggingId) return;

      const isNew = (id: string) => before.tabs.length > 0 && !before.tabs.some((tab) => tab.id === id);
      const added = now.tabs.filter(({ id }) => isNew(id));
      // Before the window is laid out nobody has seen a tab come.
      const isSeen = scroller.clientWidth >= tabWidthsOf(list).min;
      // Many at once are those of another Space.
      const followsActive =
        hasSwitched || !isSeen || added.length > 2 || activePlace(before, now) !== activePlace(now, before);
      const target = followsActive ? activeId : added.at(-1)?.id;
      keptInSight = now.draggingId ? undefined : target;
      layOut();
      if (hasSwitched) followWithFocus(activeId);
      if (now.draggingId && now.draggingId === before.draggingId && !prefersReducedMotion())
        glide(before, now.draggingId);
    },
    scrollByPage(direction: -1 | 1) {
      keptInSight = undefined;
      const behavior = prefersReducedMotion() ? 'instant' : 'smooth';
      scroller.scrollBy({ left: direction * 0.7 * scroller.clientWidth, behavior });
    },
  });
}

/** Where the active tab stands among the tabs that both renders have. A task's tab moves to the page that it takes over. */
function activePlace({ tabs }: TabStripRenderState, other: TabStripRenderState): number {
  return tabs.filter(({ id }) => other.tabs.some((tab) => tab.id === id)).findIndex((tab) => tab.isActive);
}

/** The width of every tab. With more than fit, the last one in sight is cut, which shows that others follow. */
function tabWidth(count: number, room: number, { min, max, divider }: TabWidths): number {
  const capacity = Math.max(1, Math.floor(room / min));
  if (count > capacity) return Math.max(min, room / Math.max(1, capacity - 0.35) - divider);
  return Math.min(max, Math.max(min, room / Math.max(1, count) - divider));
}

export function tabWidthsOf(list: Element): TabWidths {
  const style = getComputedStyle(list);
  const pixels = (name: string, usual: number) =>
    Number.parseFloat(style.getPropertyValue(`--browser-tab-${name}-width`)) || usual;
  return { min: pixels('min', 104), max: pixels('max', 248), divider: pixels('divider', 1) };
}

/**
 * The room that the list of tabs could still take. It is only as wide as its tabs, so that the new-tab button
 * follows them. What it could still take is that button's margin.
 */
function freeRoomBeside(list: Element): number {
  const button = list.parentElement?.querySelector('.browser-tab-new');
  return (button && Number.parseFloat(getComputedStyle(button).marginInlineEnd)) || 0;
}

/**
 * Keeps the tabs' widths while they are closed one after another, so that the next close button comes under the
 * pointer.
 */
function createCloseRun(list: HTMLElement, items: () => HTMLElement[]) {
  let widths: WeakMap<HTMLElement, number> | undefined;
  let isPointerInside = false;

  function keepWidths(kept: WeakMap<HTMLElement, number>): void {
    const measured = items().map(
      (item) => [item, kept.get(item) ?? item.getBoundingClientRect().width] as const,
    );
    for (const [item, width] of measured.filter(([, width]) => width > 0)) {
      kept.set(item, width);
      item.style.setProperty(KEPT_WIDTH, `${width}px`);
    }
  }

  function end(): void {
    if (!widths) return;
    widths = undefined;
    list.classList.remove('is-rapid-closing');
    for (const item of items()) item.style.removeProperty(KEPT_WIDTH);
  }

  function leave(): void {
    isPointerInside = false;
    end();
  }

  list.addEventListener('pointerenter', () => {
    isPointerInside = true;
  });
  list.addEventListener('pointerleave', leave);
  list.ownerDocument.addEventListener('pointercancel', leave);
  list.ownerDocument.addEventListener('visibilitychange', leave);
  // Closing the active tab hands the keyboard to the next page, which is no reason to move the tabs.
  list.ownerDocument.defaultView?.addEventListener('blur', () => list.matches(':hover') || leave());

  return Object.freeze({
    beforeRender(before: TabStripRenderState, next: TabStripRenderState) {
      if (widths || next.closingIds.every((id) => before.closingIds.includes(id))) return;
      widths = new WeakMap();
      keepWidths(widths);
      list.classList.add('is-rapid-closing');
    },
    afterRender({ closingIds }: TabStripRenderState) {
      if (closingIds.length === 0 && !isPointerInside) end();
      if (widths) keepWidths(widths);
    },
  });
}
