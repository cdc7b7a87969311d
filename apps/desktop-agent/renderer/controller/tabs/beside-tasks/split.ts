import type { BrowserSplit } from '../../../contracts/tabs/beside-tasks/operations.ts';
import type { PageParts } from '../../page-parts.ts';

/** Where the browser begins, as a share of the window's width. It counts only under its version of the layout. */
const RATIO_KEY = 'orvan.browserSplitRatio';
const VERSION_KEY = 'orvan.browserSplitVersion';
const VERSION = 'workspace-25-75-v1';

/** The widest window, in pixels, that has no room for a choice. */
const NARROW_WINDOW = 1100;
const NARROWEST = { task: 428, browser: 380 };
const KEY_STEP = { plain: 24, shifted: 64 };

/** The seam between a task and its page, which the user drags or moves with the arrow keys. */
export function createSplit(page: PageParts): BrowserSplit {
  const { app, browserPanel: panel } = page.stores.view;
  const handle = document.getElementById('browser-resize-handle');
  const panelLeft = () => panel?.getBoundingClientRect().left ?? 0;
  let ratio = storedRatio();
  let drag: { readonly pointerId: number; readonly offset: number } | null = null;

  function moveTo(x: number): void {
    if (innerWidth <= NARROW_WINDOW) return;
    const stageLeft = panel?.parentElement?.getBoundingClientRect().left ?? 0;
    const limits = [stageLeft + NARROWEST.task, innerWidth - NARROWEST.browser];
    const left = Math.min(Math.max(x, Math.min(...limits)), Math.max(...limits));
    ratio = left / innerWidth;
    app?.style.setProperty('--browser-task-pane', `${Math.round(left - stageLeft)}px`);
    app?.classList.add('has-browser-custom-split');
    layOut();
  }

  function reset(): void {
    ratio = 0;
    localStorage.removeItem(RATIO_KEY);
    app?.style.removeProperty('--browser-task-pane');
    app?.classList.remove('has-browser-custom-split');
    layOut();
  }

  function layOut(): void {
    syncBrowserResizeHandle();
    page.browser.scheduleBrowserResizeSync({ resizeTaskComposer: true });
  }

  function save(): void {
    if (ratio > 0) localStorage.setItem(RATIO_KEY, String(ratio));
  }

  function syncBrowserResizeHandle(): void {
    if (!handle || !panel) return;
    const hasSeam = page.browser.taskOwnsBrowserDocument() && !panel.hidden && innerWidth > NARROW_WINDOW;
    const box = hasSeam ? panel.getBoundingClientRect() : null;
    const isReady = box !== null && box.width >= 320 && box.height >= Math.max(240, innerHeight / 2);
    if (handle.hidden === isReady) handle.hidden = !isReady;
    if (!isReady) return;
    const percent = Math.round((box.width / innerWidth) * 100);
    handle.ariaValueNow = String(percent);
    handle.ariaValueText = `Browser width ${percent} percent`;
  }

  function listenTo(grip: HTMLElement): void {
    const { listen } = page.lifetime;
    listen(grip, 'pointerdown', (event) => {
      if (event.button !== 0) return;
      event.preventDefault();
      drag = { pointerId: event.pointerId, offset: event.clientX - panelLeft() };
      grip.setPointerCapture(event.pointerId);
      document.body.classList.add('is-resizing-browser');
    });
    listen(grip, 'pointermove', ({ pointerId, clientX }) => {
      if (pointerId === drag?.pointerId) moveTo(clientX - drag.offset);
    });
    // Released, cancelled or hidden meanwhile: every end of a drag ends the capture.
    listen(document, 'lostpointercapture', ({ pointerId }) => {
      if (pointerId !== drag?.pointerId) return;
      drag = null;
      document.body.classList.remove('is-resizing-browser');
      save();
      page.browser.syncEmbeddedBrowserBounds();
    });
    listen(grip, 'dblclick', reset);
    listen(grip, 'keydown', (event) => {
      if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') return;
      event.preventDefault();
      const step = event.shiftKey ? KEY_STEP.shifted : KEY_STEP.plain;
      moveTo(panelLeft() + (event.key === 'ArrowLeft' ? -step : step));
      save();
    });
  }

  if (handle) listenTo(handle);
  return {
    syncBrowserResizeHandle,
    restoreBrowserSplitPreference() {
      if (ratio > 0 && ratio < 1) moveTo(ratio * innerWidth);
    },
  };
}

function storedRatio(): number {
  if (localStorage.getItem(VERSION_KEY) === VERSION) return Number(localStorage.getItem(RATIO_KEY)) || 0;
  localStorage.removeItem(RATIO_KEY);
  localStorage.setItem(VERSION_KEY, VERSION);
  return 0;
}
