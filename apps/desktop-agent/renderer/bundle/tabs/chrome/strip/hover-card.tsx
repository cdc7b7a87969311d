import { parseWebUrl } from '#shared/web/web-url.ts';
import type { BrowserTabView, TabStripRenderState } from '../../../../contracts/tabs/chrome/tab-strip.ts';
import { mountStore } from '../../../core/mount.tsx';
import { Popover } from '../../../core/popover/popover.tsx';
import { activeTabId, type TabWidths, tabWidthsOf } from './strip-layout.ts';

interface Card {
  readonly button: HTMLElement | null;
  readonly tab: BrowserTabView | null;
}

const CARD_ID = 'browser-tab-hover-card';
const NO_CARD: Card = { button: null, tab: null };
/** How long after the pointer has left a card the next one comes at once. */
const WARM_MS = 300;

/** The card with a tab's whole title and its host, for the tab under the pointer or with the keyboard's focus. */
export function createHoverCard(list: HTMLElement, strip: () => TabStripRenderState) {
  const card = mountStore('browser-tab-hover-card-root', NO_CARD, (state) => (
    <BrowserTabHoverCard {...state} />
  ));
  const page = list.ownerDocument;
  const isOpen = () => card.snapshot().tab !== null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let entered: HTMLElement | null = null;
  let leftAt = Number.NEGATIVE_INFINITY;

  function tabOf(button: HTMLElement | null): BrowserTabView | undefined {
    const { tabs, draggingId, closingIds } = strip();
    const tab = tabs.find(({ id }) => id === button?.dataset.openBrowserPage);
    return tab && !tab.isPending && !draggingId && !closingIds.includes(tab.id) ? tab : undefined;
  }

  function show(button: HTMLElement, when: ':hover' | ':focus-visible'): void {
    const tab = tabOf(button);
    hide();
    if (!tab || page.hidden || !button.matches(when)) return;
    button.setAttribute('aria-describedby', CARD_ID);
    card.replace({ button, tab });
  }

  function hide(): void {
    clearTimeout(timer);
    leftAt = Number.NEGATIVE_INFINITY;
    card.snapshot().button?.removeAttribute('aria-describedby');
    card.replace(NO_CARD);
  }

  function hideByPointer(): void {
    const left = isOpen() ? performance.now() : leftAt;
    hide();
    leftAt = left;
  }

  // The pointer must move: a new tab that grows under it is no reason to put a still picture in the page's place.
  list.addEventListener('pointermove', ({ target, buttons }) => {
    const button = openButtonAt(target);
    if (!button || button === entered) return;
    entered = button;
    if (buttons !== 0) return;
    if (isOpen() || performance.now() - leftAt <= WARM_MS) return show(button, ':hover');
    hide();
    const widest = Math.max(...[...list.querySelectorAll('.browser-tab')].map((tab) => tab.clientWidth));
    timer = setTimeout(() => show(button, ':hover'), hoverCardDelay(widest, tabWidthsOf(list)));
  });
  list.addEventListener('pointerout', ({ target, relatedTarget }) => {
    if (openButtonAt(target) === openButtonAt(relatedTarget)) return;
    entered = null;
    hideByPointer();
  });
  list.addEventListener('focusin', ({ target }) => {
    const button = openButtonAt(target);
    if (button) show(button, ':focus-visible');
  });
  for (const type of ['focusout', 'click', 'dragstart']) list.addEventListener(type, hide);
  for (const type of ['pointerdown', 'pointercancel', 'scroll', 'visibilitychange'])
    page.addEventListener(type, hide, true);
  for (const type of ['blur', 'resize']) page.defaultView?.addEventListener(type, hide);
  page.addEventListener(
    'keydown',
    (event) => {
      if (event.key === 'Escape' && isOpen()) event.preventDefault();
      hide();
    },
    true,
  );

  return Object.freeze({
    afterRender(before: TabStripRenderState) {
      if (activeTabId(before) !== activeTabId(strip())) return hide();
      if (!isOpen()) return;
      const tab = tabOf(card.snapshot().button);
      if (tab) card.patch({ tab });
      else hide();
    },
  });
}

/** How long a tab's card waits. Narrow tabs, whose titles are cut, get theirs sooner. */
function hoverCardDelay(width: number, { min, max }: TabWidths): number {
  if (width <= min) return 300;
  const share = Math.min(1, Math.log(width - min + 1) / Math.log(Math.max(1, max - min) + 1));
  return 300 + 500 * share + (width >= max ? 500 : 0);
}

function openButtonAt(target: EventTarget | null): HTMLElement | null {
  return target instanceof Element ? target.closest<HTMLElement>('.browser-tab-open') : null;
}

function BrowserTabHoverCard({ button, tab }: Card) {
  const host = tab && !tab.internal && parseWebUrl(tab.url)?.host;
  return (
    <Popover
      id={CARD_ID}
      className="browser-tab-hover-card"
      role="tooltip"
      open={tab !== null}
      anchor={button?.parentElement ?? null}
      opensItself="by-pointer"
    >
      <strong dir="auto">{tab?.title}</strong>
      {host && <small>{host}</small>}
    </Popover>
  );
}
