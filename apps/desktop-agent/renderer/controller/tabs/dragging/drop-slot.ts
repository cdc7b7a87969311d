import type { TabLabel } from '../../../contracts/tabs/chrome/tab-strip.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';

const USUAL_TAB_WIDTH = 214;
const TAB_ARRIVES_WITHIN_MS = 1_500;

/** Opens a gap in the strip while a dragged tab hovers over this window, and puts the tab there when it is dropped. */
export function receiveTabs({ tabStrip, lifetime, schedulePageTimeout }: PageParts, list: HTMLElement): void {
  let slot: HTMLElement | undefined;
  const tabs = () => [...list.querySelectorAll<HTMLElement>('.browser-tab:not(.is-dragging)')];

  /**
   * The place for a tab that is dropped at `x`. Tabs are measured where they rest, not where the gap has pushed them.
   */
  function slotAt(x: number) {
    const resting = tabs().map((tab) => {
      const { left, top, width, height } = tab.getBoundingClientRect();
      return new DOMRect(
        left - (Number.parseFloat(getComputedStyle(tab).translate) || 0),
        top,
        width,
        height,
      );
    });
    const index = resting.filter(({ left, width }) => left + width / 2 < x).length;
    const last = resting.at(-1);
    const left = resting[index]?.left ?? last?.right ?? list.getBoundingClientRect().left;
    return { index, left, width: Math.round(last?.width ?? USUAL_TAB_WIDTH) };
  }

  function show(x: number, label: TabLabel): void {
    const { index, left, width } = slotAt(x);
    const row = list.getBoundingClientRect();
    slot ??= Object.assign(document.createElement('div'), {
      className: 'browser-tab-drop-slot',
      ariaHidden: 'true',
    });
    Object.assign(slot.style, {
      left: `${left}px`,
      top: `${row.top + row.height / 2}px`,
      width: `${width}px`,
    });
    if (!slot.isConnected) document.body.append(slot);
    feature('browserTabs').renderDropSlot(slot, label);
    list.classList.add('is-receiving-tab');
    list.style.setProperty('--browser-tab-gap', `${width}px`);
    for (const [place, tab] of tabs().entries()) tab.style.translate = place < index ? '' : `${width}px`;
  }

  function close(): void {
    if (slot) feature('browserTabs').unmountDropSlot(slot);
    slot?.remove();
    slot = undefined;
    list.classList.remove('is-receiving-tab');
    for (const tab of tabs()) tab.style.translate = '';
  }

  const endings = [
    window.orvanBrowser?.onTabDropHint?.((hint) => {
      if (hint.x === null) return close();
      const icons = tabStrip.iconsFor({ url: hint.url, faviconUrl: hint.iconUrl, internal: false });
      show(hint.x, { ...icons, title: hint.title, visibleTitle: hint.title });
    }),
    window.orvanBrowser?.onTabDrop?.(({ pageId, x }) => {
      const waiting = slot;
      schedulePageTimeout(() => slot === waiting && close(), TAB_ARRIVES_WITHIN_MS);
      tabStrip.expectDrop(pageId, slotAt(x).index, close);
    }),
  ];
  for (const end of endings) if (end) lifetime.add(end);
}
