import { createEpoch } from '#shared/epoch.ts';
import type { WindowStateMessage } from '#shared/windows/contract.ts';
import type { Keyboard } from '../../../contracts/tabs/beside-tasks/operations.ts';
import { isFocusLost } from '../../../page/utilities/is-focus-lost.ts';
import { nextFrame } from '../../../page/utilities/next-frame.ts';
import { pasteNothing } from '../../../page/utilities/paste-nothing.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { shownTabId } from '../pages/page-chrome.ts';
import { whileGivingKeyboard } from '../pages/page-steps.ts';

/** The browser's own controls, which are only ever used for the page below them. */
const BROWSER_BARS = '.browser-top-row, .browser-panel-bar, #browser-assistant-collapse, #task-chat-collapse';
/** A menu or list that the person has opened. */
const OPENED = '.ui-popover:popover-open:not([data-in-page])';
/** Buttons that act on a tab, not on what the person is writing. */
const TAB_BUTTONS = '.browser-tab-close, .browser-tab-minimize';
/** The field of the conversation beside a web page. */
const FIELD_BESIDE = '.composer textarea';
const CONTROLS = 'button, a, summary, [role="button"], [role="tab"]';

/**
 * The keyboard of the window: either the web page on screen has it, or this page with its dialogs. Only this part moves
 * it from one to the other, and only for what the person has done.
 */
export function createKeyboard(page: PageParts): Keyboard {
  const { lifetime } = page;
  const cover = feature('pageCover');
  const host = window.orvanBrowser;
  /** The web page had it last, and since then no key was pressed here, and no field beside it. */
  let belongsToWebPage = false;
  let isWindowInFront = false;
  /** What is typed is for a tab whose document isn't there yet, and nothing here was used since. */
  let awaitsTab = false;
  /** The same as it was when the mouse was pressed last: whoever opened a menu with it goes on in the tab after it. */
  let wasAwaited = false;
  /** This page has asked for the keyboard; a click from before that no longer gives it back. */
  const claims = createEpoch();
  const presses = createEpoch();
  /** By page; null where the page itself had the keyboard since. */
  const fieldsBeside = new Map<string, HTMLElement | null>();

  const isInAddress = (tabId: string) =>
    fieldsBeside.get(tabId) === page.stores.view.browserAddress &&
    page.stores.browser.resources.typedAddresses.has(tabId);
  const shownPageId = () => page.stores.browser.snapshot().activeBrowserViewId ?? '';
  const showsWebPage = () => page.browserSurface.committed?.mode === 'native' && !cover.isClaimed();
  const isWithWebPage = () => belongsToWebPage && showsWebPage();
  const goesToWebPage = () => (belongsToWebPage || wasAwaited) && showsWebPage();

  /**
   * Whether no key that is pressed now could be meant for this page: the keyboard is on a control, or nowhere. In an
   * open list one could.
   */
  const isAtRest = () => document.activeElement?.matches(`:is(body, ${CONTROLS}):not(.ui-popover *)`) ?? true;

  /** Takes the focus from a control. The next key would press it unseen when this page has the keyboard again. */
  function leaveControl(): void {
    if (isAtRest() && document.activeElement instanceof HTMLElement) document.activeElement.blur();
  }

  /**
   * Takes the keyboard until the document of a tab is there. What is typed then is for the tab, and must not
   * become a question to the agent. Whoever is writing one goes on when a tab opens by itself.
   */
  function leaveForTab({ isChosen }: { readonly isChosen: boolean }): void {
    // A link is quicker than the host's word that the person has gone to the page with it.
    if (isWindowInFront && !document.hasFocus()) goToWebPage();
    if (!isChosen && !isWithWebPage()) return;
    leaveControl();
    const { activeElement } = document;
    if (activeElement instanceof HTMLElement && activeElement.matches(FIELD_BESIDE)) activeElement.blur();
    awaitTab();
  }

  function awaitTab(): void {
    awaitsTab = true;
    page.forgetMessageField();
  }

  /**
   * Keeps the Tab key from moving on here while a tab is awaited. Else the password after it would go into whatever is
   * next, and Enter would send it to the agent.
   */
  function keepTabKey(event: KeyboardEvent): void {
    const { key, ctrlKey, altKey, metaKey } = event;
    const isWaiting = awaitsTab && isFocusLost(document);
    // The card of a page that didn't load has buttons.
    const hasFailed = page.browserSurface.committed?.documentKind === 'error';
    if (key === 'Tab' && !(ctrlKey || altKey || metaKey) && isWaiting && !hasFailed) event.preventDefault();
  }

  async function toWebPage(): Promise<boolean> {
    if (!showsWebPage()) return false;
    // The host leaves the keyboard to whoever is in a field by then: they have come back to it.
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
    awaitTab();
    const answer = await whileGivingKeyboard(async () => host?.focusPage?.().catch(() => null));
    return answer?.ok === true;
  }

  async function toThisPage(pageId?: string | null) {
    claims.begin();
    return (await host?.focusShell?.(pageId ? { pageId } : undefined).catch(() => null)) ?? null;
  }

  /**
   * Gives the keyboard back after a click or a drag, which takes it along: whoever reads or writes in the web page goes
   * on doing so.
   */
  async function giveBackAfterMouse({ target, type, detail }: MouseEvent): Promise<void> {
    const isByKey = type === 'click' && detail === 0;
    // Text may be about to be copied. A control that was pressed with a key keeps the keyboard, unless it goes with it, as
    // the answers to a site's question do.
    const givesBack = isByKey
      ? '.ui-popover :is(button, a)'
      : belongsToWebPage
        ? `${BROWSER_BARS}, ${CONTROLS}`
        : BROWSER_BARS;
    if (!(target instanceof Element && target.closest(givesBack))) return;
    const isLatest = claims.watch();
    // What the click has opened may take the focus a moment later.
    await nextFrame();
    await nextFrame();
    if (isByKey && !isFocusLost(document)) return;
    const isChoosingTab = page.stores.browser.snapshot().browserTabActivationDepth > 0;
    if (isLatest() && isAtRest() && !isChoosingTab && !document.querySelector(OPENED)) void toWebPage();
  }

  /** Keeps the keyboard in the field when somebody closes a tab while writing here, also after "Stay". */
  function keepField(event: MouseEvent): void {
    // The middle button closes a tab wherever it is pressed.
    const closers = event.button === 1 ? '.browser-tab' : TAB_BUTTONS;
    const isOnTab = event.target instanceof Element && event.target.closest(closers);
    if (!isOnTab || isWithWebPage() || isAtRest()) return;
    event.preventDefault();
    if (event.button === 1) pasteNothing();
  }

  function watchForField(): () => boolean {
    const isUnpressed = presses.watch();
    return () => {
      const field = isUnpressed() ? null : document.activeElement;
      // That of Ask may have gone with its tab.
      return field?.matches(':read-write') === true && field.checkVisibility();
    };
  }

  function fieldBeside(pageId: string): HTMLElement | null | undefined {
    const field = fieldsBeside.get(pageId);
    // An address that was opened or given up is no reason to come back to its box.
    return field === page.stores.view.browserAddress && !isInAddress(pageId) ? undefined : field;
  }

  function followWindow({ focused, shellFocused }: Partial<WindowStateMessage>): void {
    isWindowInFront = focused === true;
    if (isWindowInFront && shellFocused === false) goToWebPage();
  }

  function goToWebPage(): void {
    if (!showsWebPage()) return;
    cover.pageTookKeyboard();
    belongsToWebPage = true;
    // A tab that is just coming has got it: nobody has left the field beside the last one.
    if (page.stores.browser.snapshot().browserTabActivationDepth === 0) fieldsBeside.set(shownPageId(), null);
    leaveControl();
  }

  function useHere(event: KeyboardEvent): void {
    belongsToWebPage = false;
    // A shortcut that was pressed in the web page comes to the field that was written in here last.
    if (!(event.ctrlKey || event.altKey || event.metaKey)) noteFieldBeside(event);
  }

  /**
   * Notes in which field beside a page the person writes. Not by its focus: the field gets that back with the
   * window, too.
   */
  function noteFieldBeside({ target }: Pick<Event, 'target'>): void {
    if (!(target instanceof HTMLElement)) return;
    const isElsewhere = target !== page.stores.view.browserAddress && target.matches(':read-write');
    if (isElsewhere && isInAddress(shownTabId(page))) fieldsBeside.delete(shownTabId(page));
    if (!(target.matches(FIELD_BESIDE) && showsWebPage())) return;
    belongsToWebPage = false;
    fieldsBeside.set(shownPageId(), target);
  }

  lifetime.listen(window, 'keydown', useHere, { capture: true });
  // Also what is pasted.
  lifetime.listen(window, 'beforeinput', noteFieldBeside, { capture: true });
  lifetime.listen(window, 'keydown', keepTabKey, { capture: true });
  lifetime.listen(document, 'mousedown', () => (wasAwaited = awaitsTab), { capture: true });
  for (const use of ['focusin', 'mousedown'] as const)
    lifetime.listen(document, use, () => (awaitsTab = false), { capture: true });
  lifetime.listen(window, 'mousedown', () => presses.begin(), { capture: true });
  lifetime.listen(window, 'mousedown', noteFieldBeside);
  lifetime.listen(window, 'mousedown', keepField);
  // Also of a click that a new question doesn't take.
  lifetime.listen(window, 'click', giveBackAfterMouse, { capture: true });
  // The right button opens a menu, which needs the keyboard.
  lifetime.listen(window, 'auxclick', (event) => event.button === 1 && void giveBackAfterMouse(event), {
    capture: true,
  });
  lifetime.listen(window, 'dragend', giveBackAfterMouse, { capture: true });
  for (const stop of [
    host?.onWindowState?.(followWindow),
    // Of the person's typing there, and of nothing else.
    host?.onBrowserInteraction?.(({ feature: offered, pageId }) => {
      if (offered) return;
      // From a floating panel they come without the window noticing.
      fieldsBeside.set(pageId, null);
      if (showsWebPage()) cover.leavePopovers();
    }),
  ])
    if (stop) lifetime.add(stop);

  return Object.freeze<Keyboard>({
    showsWebPage,
    isWithWebPage,
    goesToWebPage,
    toWebPage,
    toThisPage,
    leaveForTab,
    watchForField,
    fieldBeside,
    isInAddress,
    noteFieldBeside,
    expectFieldBeside: (pageId, field) => void fieldsBeside.set(pageId, field),
  });
}
