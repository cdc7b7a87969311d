// Moves the keyboard of a window between its own page and the tab on screen. Whoever asked last gets it.
import { setTimeout as sleep } from 'node:timers/promises';

import { BLANK_URL } from '#shared/tabs/addresses.ts';
import type { PageView, ShellWindow } from '#shell/types/index.ts';
import type { TabNavigation } from './navigation.ts';
import type { SurfaceCoordinator } from './surface-coordinator.ts';
import { keptUrl, type Tab } from './tab.ts';
import type { TabStore } from './tab-store.ts';

export interface TabKeyboard {
  /** Gives a tab the keyboard, or as soon as it has a page for it. */
  focusTab(tab: Tab): Promise<void>;
  /** Gives the keyboard to a tab that was chosen just now. What has been typed since comes along. */
  goOnInTab(tab: Tab): Promise<void>;
  /**
   * Gives the keyboard back to a tab when the person has done with the window's page, such as by Escape. What they have
   * typed since comes along; when they are writing there again, such as after Ctrl+L, they keep the keyboard.
   */
  returnToTab(tab: Tab): Promise<void>;
}

const FIRST_FRAME_MS = 1_000;
/** How long the window's page may take to get the keyboard. */
const ARRIVAL_LIMIT_MS = 10_000;
const LOOK_AGAIN_MS = 5;

/** The view that each window's keyboard was last asked for. What was on its way elsewhere must not overrule that. */
const wanted = new WeakMap<ShellWindow, PageView>();

export function createTabKeyboard({
  store,
  navigation,
  surfaceOf,
}: {
  readonly store: Pick<TabStore, 'selectedIn'>;
  readonly navigation: Pick<TabNavigation, 'awaitsDocument'>;
  readonly surfaceOf: (window: ShellWindow) => Pick<SurfaceCoordinator, 'isKeyboardKept'> | undefined;
}): TabKeyboard {
  const { awaitsDocument } = navigation;

  async function focusTab(tab: Tab): Promise<void> {
    const { view } = tab;
    const { window } = view;
    wanted.set(window, view);
    if (!awaitsDocument(tab) && (view.state.url !== '' || keptUrl(tab) === BLANK_URL)) return view.focus();
    // Until the document is there the engine loses keys. The window's page knows what to do with a shortcut.
    const stops = [
      view.on('committed', ({ mainFrame }) => mainFrame && handOn()),
      view.on('navigated-in-page', ({ mainFrame }) => mainFrame && handOn()),
      // A download brings none.
      view.on('loading', (isLoading) => isLoading || handOn()),
    ];
    function handOn(): void {
      for (const stop of stops) stop();
      handKeyboardOn(tab).catch(() => {});
    }
    await window.page.focus();
  }

  async function handKeyboardOn(tab: Tab): Promise<void> {
    const { view } = tab;
    const { window } = view;
    const isWaiting = () =>
      store.selectedIn(window) === tab &&
      view.state.visible &&
      window.page.state.focused &&
      // A key leads elsewhere already, such as from the tab that it closes.
      !surfaceOf(window)?.isKeyboardKept();
    await view.call(nextFrame, [], { timeoutMs: FIRST_FRAME_MS }).catch(() => {});
    // On a busy machine the document may be there before the window's page has the keyboard, and nobody would get it.
    const isOnItsWay = () =>
      wanted.get(window) === view &&
      window.state.focused &&
      !view.state.focused &&
      !window.page.state.focused;
    for (const end = performance.now() + ARRIVAL_LIMIT_MS; isOnItsWay() && performance.now() < end; )
      await sleep(LOOK_AGAIN_MS);
    // Whoever opens the next tab just now types its address already.
    if (isWaiting()) await returnToTab(tab);
  }

  /**
   * Gives a tab the keyboard. The window's page keeps what is typed from here on, until it is known for whom that is.
   */
  async function handOver(tab: Tab, give: () => Promise<void>): Promise<void> {
    const { view } = tab;
    const { page } = view.window;
    // One that hangs would keep the window's page from its keys until it answers.
    if (!page.state.focused || awaitsDocument(tab) || !view.state.responsive) return focusTab(tab);
    wanted.set(view.window, view);
    const decided = Promise.withResolvers<void>();
    const received = page.receiveTyping(undefined, decided.promise);
    try {
      await give();
    } finally {
      decided.resolve();
      await received;
    }
  }

  const goOnInTab = (tab: Tab) => handOver(tab, async () => void (await tab.view.receiveTyping()));

  function returnToTab(tab: Tab): Promise<void> {
    const { window } = tab.view;
    const { page } = window;
    return handOver(tab, async () => {
      const mayTake = await page.call(isAtRest, []).catch(() => true);
      if (!mayTake) wanted.set(window, page);
      // It may have been given to another tab meanwhile, which then has what was typed.
      const receiver = store.selectedIn(window);
      if (!receiver || wanted.get(window) !== receiver.view) return;
      if (awaitsDocument(receiver)) return await focusTab(receiver);
      await receiver.view.receiveTyping();
      if (wanted.get(window) === page) await page.receiveTyping();
    });
  }

  return Object.freeze({ focusTab, goOnInTab, returnToTab });
}

/** Moves the keyboard from a tab to the window's own page, without activating the window. */
export async function transferBrowserFocusToShell(window: ShellWindow): Promise<{ readonly ok: boolean }> {
  wanted.set(window, window.page);
  return window.page.focus().then(
    () => ({ ok: true }),
    () => ({ ok: false }),
  );
}

/**
 * Takes the keyboard from the buttons of a page. To be called before the page gets it for a question about itself: who
 * presses Enter once more means the question, and not what was pressed last there, perhaps by an agent.
 */
export function letGoOfButtons(view: PageView): void {
  for (const frame of view.frames) frame.call(letGoOfButton, []).catch(() => {});
}

/** Runs in the page. Tab goes on from there all the same. */
function letGoOfButton(): void {
  const KEPT = `textarea, select, iframe,
    input:not([type=submit], [type=image], [type=button], [type=reset], [type=checkbox], [type=radio])`;
  let active = document.activeElement;
  while (active?.shadowRoot?.activeElement) active = active.shadowRoot.activeElement;
  if (active instanceof HTMLElement && !active.isContentEditable && !active.matches(KEPT)) active.blur();
}

/**
 * Where the person goes on if a page isn't left after all: in that page, as they perhaps wanted to leave it from elsewhere,
 * such as the toolbar or the address box. Where the page wanted that by itself they may be writing beside it, as in Ask.
 */
export async function afterStaying(view: PageView): Promise<PageView | undefined> {
  const isBeside = await view.window.page.call(isInOtherText, []).catch(() => false);
  return isBeside ? undefined : view;
}

/** Runs in the window's page. */
function isInOtherText(): boolean {
  return document.activeElement?.matches('textarea, input:not(#browser-address), [contenteditable]') ?? false;
}

/** Runs in a page that has only just begun, and may not hear keys before. */
function nextFrame(): Promise<number> {
  return new Promise((resolve) => requestAnimationFrame(resolve));
}

/** Runs in the window's page: nobody writes there, and nothing is open that a key could be meant for. */
function isAtRest(): boolean {
  const { activeElement } = document;
  return (
    activeElement?.matches(
      ':is(body, button, a, summary, [role="button"], [role="tab"]):not(dialog *, [popover] *)',
    ) ?? true
  );
}
