import { BLANK_URL } from '#shared/tabs/addresses.ts';
import type { WindowStateMessage } from '#shared/windows/contract.ts';
import type { AddressFocus, AddressFocusRequest } from '../../../contracts/tabs/beside-tasks/operations.ts';
import type { PageParts } from '../../page-parts.ts';

interface Request {
  pageId: string | null;
  /** Moves when something changes while the host is being asked: it is then asked again. */
  revision: number;
  running: Promise<void> | null;
}

/** How late a report can be at most, on a busy machine. */
const LATE_REPORT_MS = 1000;

/** Keeps the keyboard in the address box of a new tab, while the host moves the focus between its views. */
export function createAddressFocus(page: PageParts): AddressFocus {
  const { browser, view } = page.stores;
  const box = view.browserAddress;
  const host = window.orvanBrowser;
  let current: Request | null = null;
  let isWindowAway = false;
  let enteredAt = Number.NEGATIVE_INFINITY;

  const focusBox = () => box?.focus({ preventScroll: true });

  /** The request, as long as it is the latest and its page is the blank one on screen. */
  function live(request: AddressFocusRequest | null): Request | null {
    if (!current || request !== current) return null;
    const { pageId } = current;
    const isOnScreen = (id: string) =>
      browser.isPageShown(id) && browser.snapshot().currentBrowserUrl === BLANK_URL;
    if (pageId && !isOnScreen(pageId)) current = null;
    return current;
  }

  async function claimKeyboard(given: AddressFocusRequest | null): Promise<void> {
    const request = live(given);
    if (!request || isWindowAway) return;
    request.revision++;
    request.running ??= askHost(request).finally(() => {
      request.running = null;
    });
    await request.running;
  }

  async function askHost(request: Request): Promise<void> {
    const { revision, pageId } = request;
    const answer = await page.keyboard.toThisPage(pageId);
    if (!live(request) || isWindowAway) return;
    if (request.revision !== revision) return askHost(request);
    if (answer?.stale) current = null;
    else focusBox();
  }

  function nativeFocusChanged({ focused, shellFocused }: Partial<WindowStateMessage>): void {
    isWindowAway = focused === false;
    if (isWindowAway) return;
    const isInBox = document.activeElement === box;
    if (!live(current)) {
      const showsPage = browser.snapshot().activeBrowserViewId && browser.isBrowserPanelVisible();
      // A report may come late: it must not take the box from somebody who has begun to type, or is about to.
      const hasJustCome = document.hasFocus() && performance.now() - enteredAt < LATE_REPORT_MS;
      const isUntouched = box?.value === browser.snapshot().currentBrowserUrl && !hasJustCome;
      // Else the box would keep what was typed, also when the page that the person went on with leads elsewhere.
      const isLeft = isUntouched || !document.hasFocus();
      const isResting = isInBox && isLeft && !page.browser.hasBrowserBlockingOverlay();
      if (shellFocused === false && showsPage && isResting) box?.blur();
    } else if (shellFocused === false || !document.hasFocus() || !isInBox) void claimKeyboard(current);
  }

  for (const choice of ['pointerdown', 'focusin'] as const)
    page.lifetime.listen(document, choice, ({ target }) => {
      if (target !== box) current = null;
    });
  if (box)
    page.lifetime.listen(box, 'focus', () => {
      enteredAt = performance.now();
    });
  page.lifetime.listen(window, 'focus', () => nativeFocusChanged({ focused: true }));
  page.lifetime.listen(window, 'blur', () => nativeFocusChanged({ focused: false }));
  const stop = host?.onWindowState?.(nativeFocusChanged);
  if (stop) page.lifetime.add(stop);

  return Object.freeze<AddressFocus>({
    createRequest() {
      current = { pageId: null, revision: 0, running: null };
      return current;
    },
    start(request) {
      if (!live(request)) return;
      focusBox();
      void claimKeyboard(request);
    },
    async bind(request, pageId) {
      if (!current || request !== current) return;
      current.pageId = pageId;
      await claimKeyboard(request);
    },
    finishCreation(request) {
      if (request === current && !current.pageId) current = null;
    },
    isWanted: () => live(current) !== null,
    release() {
      current = null;
      box?.blur();
    },
  });
}
