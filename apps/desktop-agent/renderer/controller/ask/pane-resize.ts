import { brandText } from '../../page/utilities/brand-text.ts';
import type { PageParts } from '../page-parts.ts';

const KEY = 'orvan.browserAssistantPaneWidth';

/** The widest window, in pixels, that has no room for a choice. */
const NARROW_WINDOW = 900;
const WIDTH = { least: 320, usual: 392, most: 720 };
const LEFT_FREE = { page: 480, sidebar: 200, collapsedSidebar: 76 };
const KEY_STEP = { plain: 24, shifted: 64 };
const LEAST_DRAG = 6;

/** The seam between the Ask panel and its page, which the user drags or moves with the arrow keys. */
export function createPaneResize(page: PageParts) {
  const controls = window.OrvanRenderer.surfaceState('browserAssistantPanel');
  const handle = document.getElementById('browser-assistant-resize-handle');
  const shownWidth = () => handle?.parentElement?.getBoundingClientRect().width ?? WIDTH.usual;
  /** Whether a move to the right makes the panel wider (1) or narrower (-1): it widens towards the page. */
  const direction = () => (document.documentElement.dataset.askPosition === 'right' ? -1 : 1);
  let drag: {
    readonly pointerId: number;
    readonly x: number;
    readonly width: number;
    hasMoved: boolean;
  } | null = null;

  function setWidth(wanted: number, { persist = false } = {}): void {
    if (innerWidth <= NARROW_WINDOW) return;
    const sidebar = page.sidebar.isCollapsed() ? LEFT_FREE.collapsedSidebar : LEFT_FREE.sidebar;
    const most = Math.max(WIDTH.least, Math.min(WIDTH.most, innerWidth - sidebar - LEFT_FREE.page));
    const width = Math.round(Math.min(Math.max(wanted, WIDTH.least), most));
    page.stores.view.app?.style.setProperty('--browser-assistant-pane-width', `${width}px`);
    controls.patch('browser-assistant-resize-handle', {
      'aria-valuemax': most,
      'aria-valuenow': width,
      'aria-valuetext': `${brandText('Ask {{BRAND_NAME}}')} width ${width} pixels`,
    });
    if (persist) localStorage.setItem(KEY, String(width));
    page.browser.scheduleBrowserResizeSync();
  }

  function listenTo(grip: HTMLElement): void {
    const { listen } = page.lifetime;
    listen(grip, 'pointerdown', (event) => {
      if (drag || event.button !== 0 || innerWidth <= NARROW_WINDOW) return;
      event.preventDefault();
      grip.focus({ preventScroll: true });
      page.browser.closeAddressSuggestions();
      drag = { pointerId: event.pointerId, x: event.clientX, width: shownWidth(), hasMoved: false };
      grip.setPointerCapture(event.pointerId);
    });
    listen(grip, 'pointermove', ({ pointerId, clientX }) => {
      if (pointerId !== drag?.pointerId || (!drag.hasMoved && Math.abs(clientX - drag.x) < LEAST_DRAG))
        return;
      drag.hasMoved = true;
      document.body.classList.add('is-resizing-browser-assistant');
      setWidth(drag.width + (clientX - drag.x) * direction());
    });
    // Released, cancelled or hidden meanwhile: every end of a drag ends the capture.
    listen(document, 'lostpointercapture', ({ pointerId }) => {
      if (pointerId !== drag?.pointerId) return;
      if (drag.hasMoved) setWidth(shownWidth(), { persist: true });
      drag = null;
      document.body.classList.remove('is-resizing-browser-assistant');
    });
    listen(grip, 'dblclick', () => {
      localStorage.removeItem(KEY);
      setWidth(WIDTH.usual);
    });
    listen(grip, 'keydown', (event) => {
      if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') return;
      event.preventDefault();
      const step = (event.shiftKey ? KEY_STEP.shifted : KEY_STEP.plain) * direction();
      setWidth(shownWidth() + (event.key === 'ArrowLeft' ? -step : step), { persist: true });
    });
  }

  if (handle) listenTo(handle);
  return Object.freeze({
    restore(): void {
      const stored = Number(localStorage.getItem(KEY));
      if (stored > 0) setWidth(stored);
    },
  });
}
