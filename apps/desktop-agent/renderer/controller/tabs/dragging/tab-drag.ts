// Dragging a tab: along the strip it changes the order, outside it the host takes over. A link opens where it is dropped.
import { isWithin } from '#shared/windows/tear-off.ts';
import { directBrowserUrl } from '../../../page/utilities/url-utils.ts';
import type { PageParts } from '../../page-parts.ts';
import { insertTabAt } from '../chrome/tab-order.ts';
import { createTabDeparture, screenPointOf, type TearOff } from './tab-departure.ts';

/** The type of data by which every window of the application knows a dragged tab. */
const TAB_DRAG_TYPE = 'application/x-orvanta-browser-tab';
const OUTSIDE_MARGIN = 28;
const SCROLL_ZONE = 36;
const SCROLL_STEP = 18;
const DRAG_ENDS_WITHIN_MS = 150;
const CLICK_AFTER_DROP_MS = 250;
/**
 * How soon a drag counts as a press after all. The engine takes that for a drag as soon as the hand slips by
 * a few pixels.
 */
const SLIP_ENDS_WITHIN_MS = 500;

export function enableTabDragging(page: PageParts, strip: { list: HTMLElement; bar: HTMLElement }): void {
  const { tabStrip, lifetime } = page;
  const { browser } = page.stores;
  const { list, bar } = strip;
  const departure = createTabDeparture(page, strip);
  let tearOff: TearOff | undefined;
  /** The element from which a tab has taken the keyboard. */
  let leftForTab: HTMLElement | null = null;
  let draggedSince = 0;
  const dragged = () => browser.snapshot().draggingBrowserPageId;

  function startBrowserTabDrag(event: DragEvent): void {
    const tab = event.currentTarget as HTMLElement;
    const tabId = tab.dataset.browserPageId;
    // The drag's target is the tab, whichever of its buttons was pressed.
    const pressed = document.elementFromPoint(event.clientX, event.clientY);
    if (!tabId || !event.dataTransfer || pressed?.closest('.browser-tab-close, .browser-tab-minimize')) {
      event.preventDefault();
      return;
    }
    draggedSince = event.timeStamp;
    browser.patch({
      draggingBrowserPageId: tabId,
      dragBrowserPageOrder: [...browser.snapshot().browserTabOrder],
      suppressBrowserTabClickUntil: Number.POSITIVE_INFINITY,
    });
    event.dataTransfer.setData(TAB_DRAG_TYPE, tabId);
    event.dataTransfer.effectAllowed = 'move';
    // The picture that follows the pointer is taken first.
    requestAnimationFrame(() => dragged() === tabId && tabStrip.renderOpenBrowserPages());
  }

  function moveBrowserTabDuringDrag({ clientX }: DragEvent): void {
    const { draggingBrowserPageId: tabId, dragBrowserPageOrder: order } = browser.snapshot();
    const scroller = list.firstElementChild;
    if (!tabId || !order || !scroller || tearOff) return;
    const { left, right } = scroller.getBoundingClientRect();
    if (clientX < left + SCROLL_ZONE) scroller.scrollLeft -= SCROLL_STEP;
    else if (clientX > right - SCROLL_ZONE) scroller.scrollLeft += SCROLL_STEP;
    const moved = orderAt(clientX, tabId, order);
    if (moved === order) return;
    browser.patch({ dragBrowserPageOrder: moved });
    tabStrip.renderOpenBrowserPages();
  }

  function orderAt(clientX: number, tabId: string, order: readonly string[]): readonly string[] {
    const index = placeAt(clientX, tabId);
    return order.indexOf(tabId) === index ? order : insertTabAt(order, tabId, index);
  }

  /** The place in the strip under the pointer, by layout, not by where a tab is on its glide. */
  function placeAt(clientX: number, draggedId?: string): number {
    const scroller = list.firstElementChild;
    if (!scroller) return 0;
    const start = scroller.getBoundingClientRect().left - scroller.scrollLeft;
    return [...list.querySelectorAll<HTMLElement>('.browser-tab')].filter(
      (tab) =>
        tab.dataset.browserPageId !== draggedId && start + tab.offsetLeft + tab.offsetWidth / 2 <= clientX,
    ).length;
  }

  function openDroppedLink(event: DragEvent): void {
    const url = directBrowserUrl(event.dataTransfer?.getData('URL'));
    if (!url) return;
    event.preventDefault();
    const place = placeAt(event.clientX);
    const { activeBrowserIncognito: incognito } = browser.snapshot();
    page.browser.openNewBrowserTab({ url, incognito, taskContext: false, place }).catch(reportError);
  }

  function isOutside(event: DragEvent): boolean {
    return !isWithin({ x: event.clientX, y: event.clientY }, bar.getBoundingClientRect(), OUTSIDE_MARGIN);
  }

  /** Begins to tear the tab off. Coming back ends nothing: the host decides at the release. */
  function leaveStrip(): void {
    const tabId = dragged();
    if (tabId) tearOff ??= departure.beginTearOff(tabId);
  }

  /** The Space under the pointer. After a quick pull the engine tells it of no drop. */
  function spaceBelow({ clientX, clientY }: DragEvent): string | undefined {
    const place = document.elementFromPoint(clientX, clientY)?.closest<HTMLElement>('[data-open-space]');
    return place?.dataset.openSpace;
  }

  /**
   * Whether a drag was none: released at once where it began, the person has pressed the tab, and goes on typing there.
   */
  function isSlip(event: DragEvent, tabId: string): boolean {
    const isInPlace = placeAt(event.clientX, tabId) === browser.snapshot().browserTabOrder.indexOf(tabId);
    const isQuick = event.timeStamp - draggedSince < SLIP_ENDS_WITHIN_MS;
    return isQuick && isInPlace && !tearOff && !isOutside(event);
  }

  async function endDrag(event: DragEvent): Promise<void> {
    const { draggingBrowserPageId: tabId, dragBrowserPageOrder: order } = browser.snapshot();
    if (!tabId) return;
    if (isSlip(event, tabId)) {
      leftForTab = null;
      forgetDrag();
      return void (await page.browser.openExistingBrowserPage(tabId));
    }
    const spaceId = event.type === 'dragend' && spaceBelow(event);
    if (isOutside(event) || spaceId) leaveStrip();
    if (spaceId) return void (await page.spaces.dropTab(spaceId));
    const isReordered = event.type === 'drop' && !tearOff && !isOutside(event);
    // A quick hand has gone on since the engine last told where it is.
    if (isReordered && order) browser.patch({ browserTabOrder: orderAt(event.clientX, tabId, order) });
    const begun = forgetDrag();
    if (isReordered) return tabStrip.pushTabOrder();
    const point = screenPointOf(event);
    if (await begun?.finish(point)) return;
    if (isOutside(event)) await departure.detach(tabId, point);
  }

  function forgetDrag(): TearOff | undefined {
    const begun = tearOff;
    tearOff = undefined;
    browser.patch({
      draggingBrowserPageId: null,
      dragBrowserPageOrder: null,
      suppressBrowserTabClickUntil: Date.now() + CLICK_AFTER_DROP_MS,
    });
    tabStrip.renderOpenBrowserPages();
    // Whoever has moved a tab goes on typing where they were.
    if (list.contains(document.activeElement)) leftForTab?.focus({ preventScroll: true });
    return begun;
  }

  const carriesTab = (event: DragEvent) => event.dataTransfer?.types.includes(TAB_DRAG_TYPE) === true;

  tabStrip.setDragHandlers({
    onDragStart: startBrowserTabDrag,
    onDragEnd: (event) => void endDrag(event).catch(reportError),
    callOff: async () => forgetDrag()?.finish('stay'),
  });
  lifetime.listen(list, 'focusin', ({ relatedTarget }) => {
    const left = relatedTarget as HTMLElement | null;
    if (!list.contains(left)) leftForTab = left;
  });
  for (const type of ['dragenter', 'dragover'] as const)
    lifetime.listen(bar, type, (event) => {
      if (!event.dataTransfer?.types.includes('text/uri-list') || carriesTab(event)) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = 'copy';
    });
  lifetime.listen(bar, 'drop', (event) => carriesTab(event) || openDroppedLink(event));
  // A tab may be released anywhere on any window of the application.
  lifetime.listen(document, 'dragenter', (event) => carriesTab(event) && event.preventDefault());
  lifetime.listen(document, 'dragover', (event) => {
    if (!carriesTab(event)) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'move';
    if (isOutside(event)) leaveStrip();
    else moveBrowserTabDuringDrag(event);
  });
  lifetime.listen(document, 'dragleave', (event) => {
    // A drag that is given up leaves the page, too, just before it ends.
    if (!event.relatedTarget) page.schedulePageTimeout(leaveStrip, DRAG_ENDS_WITHIN_MS);
  });
  lifetime.listen(document, 'drop', (event) => {
    if (!carriesTab(event)) return;
    event.preventDefault();
    if (dragged()) endDrag(event).catch(reportError);
    else window.orvanBrowser?.endTabTearOff?.(screenPointOf(event)).catch(() => null);
  });
}
