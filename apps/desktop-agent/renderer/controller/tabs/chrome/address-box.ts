import { createEpoch } from '#shared/epoch.ts';
import { BLANK_URL, isInternalUrl } from '#shared/tabs/addresses.ts';
import { parseInternalTabUrl } from '#shared/tabs/internal-documents.ts';
import { writtenAddress } from '#shared/web/readable-addresses.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import { shortcutKey } from '#shared/windows/shortcut-key.ts';
import type { AddressSuggestion } from '../../../contracts/tabs/chrome/toolbar.ts';
import type { BrowserOpenOptions } from '../../../contracts/tabs/pages/operations.ts';
import { guessesScheme, typedBrowserUrl, typedSignIn } from '../../../page/utilities/url-utils.ts';
import { HOME_ADDRESS } from '../../../page/workspace/tab-document.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { createTypingPlace } from '../../start/typing-place.ts';
import { shownTabId, tabInUse } from '../pages/page-chrome.ts';
import { wireAddressCopying } from './address-copying.ts';
import {
  begunSite,
  createAddressSuggester,
  knownMachineUrl,
  namedTab,
  standsForText,
  suggestionRow,
  withActionRows,
} from './address-rows.ts';
import { openInItsSpace } from './closed-tabs.ts';

const BLUR_CLOSE_MS = 120;
/** How long after a right click a key may still be meant for its menu. */
const MENU_MS = 500;
const HOME = /^orvanta:\/\/home\/?$/i;

export type AddressBox = ReturnType<typeof createAddressBox>;

/** The address box: its suggestions, the completion of a host, and what Enter and Escape do. */
export function createAddressBox(page: PageParts) {
  const { browser, workspace, taskTabs, view } = page.stores;
  const { typedAddresses } = browser.resources;
  const box = view.browserAddress ?? document.createElement('input');
  const list = feature('addressSuggestions');
  const getAddressSuggestions = createAddressSuggester(page);
  const refreshes = createEpoch();
  /**
   * The rows of the list. Empty from a keystroke until those for it are there, so that Enter never takes
   * those of an older text.
   */
  let rows: readonly AddressSuggestion[] = [];
  /** The rows on screen, which stay there until then. Whoever presses one means what they see. */
  let seen: readonly AddressSuggestion[] = [];
  /** What Enter takes in place of the typed text. */
  let picked: AddressSuggestion | undefined;
  let mayComplete = true;
  /**
   * While rows are on their way, what was pressed for them: how far down, and then Enter; or a row that stands for the text
   * itself, and is to have all of it.
   */
  let ahead:
    | { steps: number; enter?: { readonly openAnother: boolean }; source?: string | undefined }
    | undefined;
  const typingPlace = createTypingPlace(page, box);
  let menuAskedAt = Number.NEGATIVE_INFINITY;

  async function refreshAddressSuggestions(): Promise<void> {
    if (document.activeElement !== box) return;
    const isCurrent = refreshes.begin();
    const text = box.value.trim();
    const { activeBrowserViewId } = browser.snapshot();
    const isNewTab = [BLANK_URL, HOME_ADDRESS].includes(shownUrl());
    // One of the application's own addresses is neither searched for nor asked about.
    if (isInternalUrl(text) || (isNewTab && !text)) return close();
    const pressed: typeof ahead = { steps: 0 };
    ahead = pressed;
    const ranked = await getAddressSuggestions(text, { besidePage: activeBrowserViewId });
    if (ahead === pressed) ahead = undefined;
    if (!isCurrent() || document.activeElement !== box || box.value.trim() !== text) return;
    rows = withActionRows(ranked, text);
    picked = completeHost(text) ?? namedTab(text, rows);
    const typed = rows.find(({ source }) => source === 'direct' || source === 'search');
    if (!picked && typed) rows = [typed, ...rows.filter((row) => row !== typed)];
    seen = rows;
    // What is highlighted is what Enter takes.
    list.render({
      suggestions: rows.map((row) => (row === picked ? { ...row, sourceLabel: 'Enter' } : row)),
      selectedIndex: picked || typed ? 0 : -1,
    });
    if (pressed.source) picked = rows.find(({ source }) => source === pressed.source) ?? typed;
    else if (pressed.steps !== 0) pickRow(pressed.steps);
    if (pressed.enter && picked) chooseAddressSuggestion(picked, pressed.enter).catch(reportError);
  }

  /** Moves the choice so many rows further down, or up. */
  function pickRow(steps: number): void {
    const from = list.selectedIndex();
    picked = rows[list.select((steps > 0 ? from : Math.max(from, 0)) + steps)];
  }

  /** Writes the rest of the host behind the text, selected, so that typing on replaces it. Gives the row it stands for. */
  function completeHost(text: string): AddressSuggestion | undefined {
    const [first] = rows;
    const site = mayCompleteText(text) && begunSite(text, rows);
    if (!first || !site) return undefined;
    if (parseWebUrl(site.url)?.href !== parseWebUrl(first.url)?.href)
      rows = [
        suggestionRow({
          source: 'direct',
          url: site.url,
          faviconUrl: first.faviconUrl,
          highConfidenceNavigation: true,
        }),
        ...rows,
      ];
    // The letters stay as they were typed: they may as well begin a word.
    box.value = text + site.host.slice(text.length);
    box.setSelectionRange(text.length, site.host.length);
    return rows[0];
  }

  function mayCompleteText(text: string): boolean {
    return mayComplete && box.value === text && box.selectionStart === text.length;
  }

  /** Where words lead that stand for a place the person knows, also when Enter came before the list could say so. */
  async function findKnownPlace(text: string, isListLate: boolean): Promise<string> {
    const { activeBrowserIncognito: incognito, activeBrowserViewId: besidePage } = browser.snapshot();
    if (!isListLate || typedBrowserUrl(text)) return knownMachineUrl(text, { incognito });
    const late = await getAddressSuggestions(text, { besidePage });
    const place = late[0]?.source === 'direct' ? late[0] : (begunSite(text, late) ?? namedTab(text, late));
    return place?.url ?? '';
  }

  function close(): void {
    refreshes.begin();
    rows = [];
    seen = [];
    picked = undefined;
    ahead = undefined;
    mayComplete = true;
    list.clear();
  }

  function keepTyped(): void {
    const tabId = tabInUse(page);
    if (box.value) typedAddresses.set(tabId, box.value);
    else typedAddresses.delete(tabId);
    page.keyboard.expectFieldBeside(tabId, box);
  }

  async function returnToTyping(): Promise<void> {
    if (typedAddresses.has(shownTabId(page))) await typingPlace.returnToTyping();
  }

  /** Ends the typing. The text is being opened or given up, and doesn't come back with its tab. */
  function endTyping(): void {
    typedAddresses.delete(tabInUse(page));
    close();
  }

  /** The address of the tab that is typed for: a new one gets the keyboard before it is there. */
  function shownUrl(): string {
    const { currentBrowserUrl, pendingAddressEntry } = browser.snapshot();
    return pendingAddressEntry ? BLANK_URL : currentBrowserUrl;
  }

  function showCurrentAddress(): void {
    const url = shownUrl();
    box.value = url === BLANK_URL ? '' : writtenAddress(url);
  }

  /** Whether the tab shows an address already. To open that is to load it anew. */
  function isShown(url: string): boolean {
    const isAskedFor = workspace.snapshot().browserReturnSurface === 'task';
    return !isAskedFor && parseWebUrl(url)?.href === shownUrl();
  }

  function reload(): Promise<unknown> {
    box.blur();
    return page.browserNavigation.reloadInPage({ isEntered: true });
  }

  async function navigate(
    url: string,
    title: string,
    {
      inNewTab = false,
      reuseBlank = false,
      ...how
    }: Pick<BrowserOpenOptions, 'schemeIsGuessed' | 'knownPlace'> & {
      readonly inNewTab?: boolean;
      readonly reuseBlank?: boolean;
    } = {},
  ): Promise<void> {
    const incognito = browser.snapshot().activeBrowserIncognito;
    const taskContext = !inNewTab && workspace.snapshot().browserReturnSurface === 'task';
    const reuse = !inNewTab || (reuseBlank && shownUrl() === BLANK_URL);
    // The keyboard goes to the page.
    box.blur();
    page.keyboard.leaveForTab({ isChosen: true });
    const open = () =>
      page.browser.openInAppBrowser(url, title, {
        taskContext,
        manualNavigation: true,
        reuseActivePage: reuse,
        ...how,
        ...(inNewTab && { reuseExisting: reuse, incognito, isOwedTab: true }),
      });
    const isOpened = await (reuse ? open() : page.browser.openMeantTab(open));
    if (isOpened) await page.chromeSources.addressNavigationCommitted({ taskContext });
  }

  async function chooseAddressSuggestion(
    row: AddressSuggestion,
    { openAnother = false } = {},
  ): Promise<unknown> {
    const incognito = browser.snapshot().activeBrowserIncognito;
    const tab = browser.listedPage(row.pageId);
    if (row.pageId && tab?.incognito !== incognito) return refreshAddressSuggestions();
    endTyping();
    const schemeIsGuessed = row.source === 'direct' && guessesScheme(box.value);
    if (row.query !== undefined) {
      showCurrentAddress();
      box.blur();
      return page.turns.startNewTask(row.query, '', { privateSession: incognito });
    }
    box.value = tab?.url ?? row.url;
    const inNewTab = openAnother || row.source === 'chatgpt';
    if (!tab && !inNewTab && isShown(row.url)) return reload();
    if (!tab)
      return navigate(row.url, row.title, {
        inNewTab,
        reuseBlank: openAnother,
        schemeIsGuessed,
      });
    // The conversation on screen waits for a website, and would lose it to another tab.
    const { reason } = page.stores.task.snapshot().currentExecution ?? {};
    const isAskedFor = reason === 'browser_navigation_required';
    if (isAskedFor && workspace.snapshot().browserReturnSurface === 'task')
      return navigate(tab.url, tab.title);
    if (openAnother || row.tabAction === 'open-another')
      return navigate(tab.url, tab.title, { inNewTab: true, reuseBlank: true });
    box.blur();
    return openInItsSpace(page, tab);
  }

  async function openTypedText({ inNewTab = false } = {}): Promise<unknown> {
    const text = box.value.trim();
    const isListLate = rows.length === 0 && mayCompleteText(text);
    endTyping();
    const isUntouched = refreshes.begin();
    const taskId = taskTabs.taskId(text);
    if (!text) return;
    const isUnchanged = !isInternalUrl(text) && text === writtenAddress(shownUrl());
    if (!inNewTab && (isUnchanged || isShown(typedBrowserUrl(text)))) return reload();
    if (taskId) return page.browser.openExistingBrowserPage(taskTabs.url(taskId));
    if (HOME.test(text)) await page.navigation.enterInternalHomeBrowser();
    else if (/^orvanta:\/\/agents\//i.test(text)) await page.browser.openInAppBrowser(text);
    else if (parseInternalTabUrl(text.toLowerCase()))
      await page.documents.openInternalAddress(text.toLowerCase());
    else
      return navigate(text, 'Browser', {
        inNewTab,
        reuseBlank: true,
        schemeIsGuessed: guessesScheme(text),
        // Not waited for: whoever types on into the next tab would get it there.
        knownPlace: findKnownPlace(text, isListLate),
      });
    // Whoever types the next address already would replace it with its own end.
    if (isUntouched()) box.select();
  }

  /**
   * Offers a typed name and password for the site's sign-in. The address itself goes on without them: they
   * must not reach the history or a search.
   */
  function offerTypedSignIn(): void {
    const login = typedSignIn(box.value);
    if (!login) return;
    const { origin, username, password } = login;
    void window.orvanBrowser?.offerTypedSignIn?.(origin, username, password).catch(() => null);
  }

  /**
   * Gives up adding an app. Whoever leaves a blank tab that was opened for it has changed their mind: the next site is
   * only visited.
   */
  function callOffApp(): void {
    const { currentBrowserUrl, activeBrowserViewId } = browser.snapshot();
    if (currentBrowserUrl !== BLANK_URL || !activeBrowserViewId) return;
    if (browser.resources.pendingAppSaveIntents.delete(activeBrowserViewId)) feature('toast').dismiss();
  }

  /** Gives the keyboard to what is on screen: the web page, or else the field of Home or of the task. */
  function goOnBelow(): void {
    if (page.keyboard.showsWebPage()) return void page.keyboard.toWebPage();
    const fields = document.querySelectorAll<HTMLElement>('#start-command, #command');
    [...fields].find((field) => field.checkVisibility())?.focus({ preventScroll: true });
  }

  function handleKey(event: KeyboardEvent): void {
    const { key } = event;
    if (event.isComposing) return;
    if ((key === 'ArrowDown' || key === 'ArrowUp') && (rows.length > 0 || ahead)) {
      const step = key === 'ArrowDown' ? 1 : -1;
      if (rows.length > 0) pickRow(step);
      else if (ahead) ahead.steps += step;
    } else if (key === 'Escape') {
      event.stopImmediatePropagation();
      event.preventDefault();
      // Meant for the menu, which then doesn't open. An open one gets the key itself.
      if (event.timeStamp - menuAskedAt < MENU_MS) return;
      endTyping();
      callOffApp();
      showCurrentAddress();
      box.blur();
      goOnBelow();
    } else if (key === 'Enter') {
      offerTypedSignIn();
      if (ahead?.steps) ahead.enter = { openAnother: event.altKey };
      else
        (picked
          ? chooseAddressSuggestion(picked, { openAnother: event.altKey })
          : openTypedText({ inNewTab: event.altKey })
        ).catch(reportError);
    } else return;
    event.preventDefault();
  }

  function choosePressedRow(event: MouseEvent): void {
    // The box keeps the focus.
    event.preventDefault();
    const pressed = (event.target as Element).closest<HTMLElement>('[data-address-suggestion]');
    const row = seen[Number(pressed?.dataset.addressSuggestion)];
    if (!row || event.button !== 0) return;
    offerTypedSignIn();
    const how = { openAnother: event.altKey };
    if (ahead && standsForText(row)) Object.assign(ahead, { source: row.source, enter: how });
    else chooseAddressSuggestion(row, how).catch(reportError);
  }

  /** Selects the address by its shortcut. The host replays the key here when it is pressed in a page. */
  function selectOnShortcut(event: KeyboardEvent): void {
    const { ctrlKey, metaKey, altKey, shiftKey } = event;
    if (!(ctrlKey || metaKey) || altKey || shiftKey || shortcutKey(event).toLowerCase() !== 'l') return;
    event.preventDefault();
    page.browser.closeSpaceTabs();
    box.focus();
    box.select();
  }

  const { listen } = page.lifetime;
  // A Preferences page must leave the key alone, or the host takes it for used.
  if (!page.document.isInternal) listen(window, 'keydown', selectOnShortcut);
  listen(box, 'keydown', handleKey);
  listen(box, 'focus', refreshAddressSuggestions);
  // It stays the active element while the person is in the web page.
  const closeUnlessFocused = () => (document.hasFocus() && document.activeElement === box) || close();
  listen(box, 'blur', () => page.schedulePageTimeout(closeUnlessFocused, BLUR_CLOSE_MS));
  listen(box, 'input', (event) => {
    const { inputType = '', isComposing } = event as InputEvent;
    keepTyped();
    mayComplete = !inputType.startsWith('delete') && !isComposing;
    rows = [];
    picked = undefined;
    void refreshAddressSuggestions();
  });
  listen(box, 'contextmenu', ({ timeStamp }) => {
    menuAskedAt = timeStamp;
  });
  wireAddressCopying(page, box, {
    shownUrl,
    open(url) {
      endTyping();
      box.value = url;
      navigate(url, 'Browser').catch(reportError);
    },
  });
  const listElement = document.getElementById('browser-address-suggestions');
  for (const type of ['pointerdown', 'click'] as const)
    if (listElement) listen(listElement, type, choosePressedRow);

  return Object.freeze({
    getAddressSuggestions,
    refreshAddressSuggestions,
    closeAddressSuggestions: close,
    returnToTyping,
  });
}
