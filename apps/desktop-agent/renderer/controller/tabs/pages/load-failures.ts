/*
 * Turns a tab's error or load state into a fallback card and connects the card's buttons to page
 * operations. An error normally goes through showEmbeddedBrowserError and a stalled or broken load
 * through showEmbeddedBrowserLoadState; network trouble that needs recovery takes the second route
 * even if it comes with an error. Both routes record the failure in browserLoadFailure before they
 * draw. That record keeps an unchanged load card from being drawn again and lets
 * recoverBrowserLoad tell whether a clicked card is still current. A failed task restore draws its
 * card directly, without such a record.
 */
import { failureFacts } from '#shared/coded-error.ts';
import type { LoadPhase, LoadStateSnapshot, TabState } from '#shared/tabs/pages.ts';
import type { BrowserFallbackCard } from '../../../contracts/tabs/pages/browser-fallback.ts';
import type { LoadFailures } from '../../../contracts/tabs/pages/operations.ts';
import { directBrowserUrl } from '../../../page/utilities/url-utils.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';

type CardTexts = Pick<BrowserFallbackCard, 'title' | 'detail' | 'retryLabel' | 'allowKeepWaiting'>;

/**
 * Stands in for every phase without texts of its own. Among these texts only this one, and what is
 * spread from it, offers to keep waiting.
 */
const SLOW: CardTexts = {
  title: 'This page is taking longer than expected',
  detail: 'You can keep waiting or reload the page.',
  allowKeepWaiting: true,
};

const OUT_OF_MEMORY: CardTexts = {
  title: 'This page needs more memory',
  detail: 'Close other tabs to free up memory, then reload this page.',
};

/**
 * Partial on purpose: textsOf falls back to SLOW for a phase that isn't listed, so a new phase
 * without an entry shows as a slow page.
 */
const TEXTS_OF_PHASES: Partial<Record<LoadPhase, CardTexts>> = {
  'renderer-exited': {
    title: 'This page stopped working',
    detail:
      'Reload to continue. If you were submitting something, check whether it completed before trying again.',
  },
  stopped: {
    title: 'This page didn’t open',
    detail: 'Loading ended before there was anything to show. Reload to try again.',
  },
  'form-answer': {
    title: 'This page belongs to a form that you sent',
    detail:
      'Check whether the form arrived before you send it again. This page can only be loaded without it, and may show something else then.',
    retryLabel: 'Load page',
  },
  'network-retrying': {
    title: 'Reconnecting…',
    detail: 'Your connection changed. Retrying this page automatically.',
    retryLabel: 'Retry',
  },
  'network-waiting': {
    title: 'Waiting for your connection',
    detail: 'This page will retry when your connection is back.',
    retryLabel: 'Retry',
  },
  'network-failed': {
    title: 'Your connection was interrupted',
    detail: 'Check your connection, then retry this page.',
    retryLabel: 'Retry',
  },
  'network-review': {
    title: 'Your connection was interrupted',
    detail:
      'This page was not retried automatically. If you were submitting something, check whether it completed before reloading.',
    retryLabel: 'Reload page',
  },
  unresponsive: { ...SLOW, title: 'This page is not responding' },
};

/** Puts a card in the place of a page that failed, crashed or takes too long, and takes it down again. */
export function createLoadFailures(page: PageParts): LoadFailures {
  const { browser, task, taskTabs, workspace, view } = page.stores;

  function setBrowserLoading(loading: boolean): void {
    browser.patch({ browserLoading: loading });
    view.browserPanel?.classList.toggle('is-loading', loading);
  }

  // Emptying browserLoadFailure matters beyond the looks: while it holds a load failure, the same
  // tab, navigation and phase would not get a card again.
  function clearEmbeddedBrowserError({ preserveOverlaySnapshot = false } = {}): void {
    browser.beginEpoch('browserOverlayEpoch');
    browser.patch({ browserViewSuspendedForOverlay: false, browserLoadFailure: null });
    feature('browserFallback').clear();
    setBrowserLoading(false);
    if (!preserveOverlaySnapshot) page.browser.clearBrowserOverlaySnapshot();
  }

  const showEmbeddedBrowserError: LoadFailures['showEmbeddedBrowserError'] = (
    address,
    reason = '',
    state,
  ) => {
    // Must come before the plain error card, which has neither the phase nor the texts about
    // retrying.
    if (state && needsNetworkRecovery(state.loadState)) return showEmbeddedBrowserLoadState(state);
    const url = shownAddress(address);
    const { activeBrowserViewId: id, browserLoadFailure: shown } = browser.snapshot();
    // A network card for this tab and address outlasts a later plain error. With
    // "network-retrying" on screen, an error that arrives without a state leaves that card
    // standing.
    if (shown?.kind === 'load' && shown.id === id && shown.url === url && isNetworkPhase(shown.phase)) return;

    const recovery = state?.authorizationRecovery;
    // Whatever opened the address has failed, and the tab still has its last page. One that failed itself comes with
    // its state.
    const pageBelow = state ? undefined : browser.listedPage(id);
    // With page A listed in the tab and a failed attempt to open B, this is true. It is false when
    // the listed page already has the failed address, when no page is listed, or when a state was
    // passed.
    const coversPage = pageBelow !== undefined && pageBelow.url !== url;
    setBrowserLoading(false);
    page.browser.setBrowserPanelUrl(url);
    browser.beginEpoch('browserOverlayEpoch');
    browser.patch({
      browserViewSuspendedForOverlay: true,
      browserLoadFailure: {
        kind: 'error',
        id,
        url,
        reason,
        coversPage,
        ...(recovery && { navigation: state.loadState?.navigation }),
      },
    });
    const words = feature('embeddedBrowserError');
    // Without an active tab the address serves as the tab id. The recovery is spread last, so its
    // fields replace the ones above; with a recovery, retrying is offered only if it brings its
    // own onRetry.
    showCard(id ?? url, {
      kind: 'error',
      url,
      title: words.embeddedBrowserErrorTitle(reason),
      detail: words.embeddedBrowserErrorMessage(reason),
      allowExternalBrowser: !recovery && !words.isNetworkError(reason),
      allowRetry: !recovery || recovery.onRetry !== undefined,
      // The page may be the answer to a form, which only the host can send again.
      ...(state?.id && { onRetry: () => page.browserNavigation.navigateBrowserPage('reload') }),
      ...recovery,
    });
    // Runs after the patch, so coveredPageId already names the page underneath.
    if (coversPage) page.browser.updateBrowserNavigationState();
  };

  // Gives the tab whose former page still lies under an error card. Load cards and errors without
  // a tab id give undefined.
  function coveredPageId(): string | undefined {
    const { browserLoadFailure: failure } = browser.snapshot();
    return failure?.kind === 'error' && failure.coversPage && failure.id ? failure.id : undefined;
  }

  function showEmbeddedBrowserLoadState({ id, url: address, loadState }: Partial<TabState>): void {
    if (!id || !loadState?.recoveryRequired || !browser.isPageShown(id)) return;
    const { navigation, phase } = loadState;
    const { browserLoadFailure: shown, currentBrowserUrl } = browser.snapshot();
    // A repeated report of the same phase draws nothing. A change from "network-retrying" to
    // "network-failed" within one navigation does get through and replaces the card.
    if (shown?.kind === 'load' && shown.id === id && shown.navigation === navigation && shown.phase === phase)
      return;
    const url = shownAddress(address || currentBrowserUrl);
    const failure = { kind: 'load', id, url, navigation, phase } as const;
    browser.patch({ browserViewSuspendedForOverlay: true, browserLoadFailure: failure });
    // The texts come last so that they can override the defaults: "unresponsive" turns
    // allowKeepWaiting to true, while "stopped" doesn't mention it and stays at false. The id and
    // navigation from the failure are what recoverBrowserLoad compares later.
    showCard(id, { ...failure, allowKeepWaiting: false, allowExternalBrowser: false, ...textsOf(loadState) });
  }

  /** Shows the card of a page that failed. It stays up also when the host can't take the page away. */
  function showCard(tabId: string, card: BrowserFallbackCard): void {
    // Whoever is writing in the page goes on for a while, and must not send that to the agent.
    page.keyboard.leaveForTab({ isChosen: false });
    feature('browserFallback').render(card);
    void page.browserSurface.presentRenderer({ tabId, documentKind: 'error' }).catch(() => false);
  }

  // Acts only on the failure recorded now, in a tab that is on screen. A rejected host call passes
  // to the caller, and wireFallbackCard turns it into a toast.
  async function recoverBrowserLoad(action: 'reload' | 'keep-waiting', card: BrowserFallbackCard) {
    const shown = browser.snapshot().browserLoadFailure;
    if (shown?.kind !== 'load' || !browser.isPageShown(shown.id)) return;
    const { id, navigation } = shown;
    // A card drawn for an earlier navigation does nothing once a newer one is recorded, so a late
    // click can't reload the wrong load.
    if (card.id === id && card.navigation === navigation)
      await window.orvanBrowser?.navigate?.({ id, navigation, action });
  }

  function showTaskRestoreError(taskId: string, error: unknown): void {
    // A thrown null or undefined becomes the empty text here, and the card then uses its general
    // sentence.
    const message = (error instanceof Error ? error.message : String(error ?? '')).trim();
    // Only an explicit false takes the retry button away; an error that says nothing about it can
    // be retried.
    const allowRetry = failureFacts(error).retryable !== false;
    const address = taskTabs.url(taskId);
    task.patch({ currentTaskId: taskId });
    page.browser.setBrowserTaskContext(false);
    void page.taskView.showHistoryTaskChrome('Task could not be restored');
    const tab = taskTabs.get(taskId);
    if (tab) tab.restoreFailed = true;
    workspace.setHistoryTaskChromeOpen(false);
    view.app?.classList.add('is-browsing');
    page.browser.setBrowserDirectBrowse(true);
    void page.browserSurface.presentRenderer({ tabId: address, documentKind: 'internal' }).catch(() => false);
    if (view.browserAddress) view.browserAddress.value = address;
    // This card has no onRetry and isn't of kind "load", so its retry button opens the task's
    // address through openInAppBrowser.
    feature('browserFallback').render({
      kind: 'error',
      title: 'This task could not be restored',
      detail: `${message || 'Could not restore this task.'} Task: ${taskId}`,
      url: address,
      allowRetry,
    });
    page.browser.renderOpenBrowserPages();
  }

  return {
    setBrowserLoading,
    clearEmbeddedBrowserError,
    // Takes down only the drawn card. The recorded failure is emptied by
    // clearEmbeddedBrowserError, which both makeRoom and markNavigation call beforehand.
    showBrowserNavigationProgress(url, title = 'Browser') {
      page.browser.setBrowserPanelUrl(url, title);
      setBrowserLoading(true);
      feature('browserFallback').clear();
    },
    showEmbeddedBrowserError,
    showEmbeddedBrowserLoadState,
    // Tells whether the page is in trouble, not whether a card was drawn: it is also true for a
    // tab that isn't on screen. putOnScreen relies on it to skip restoring the page's task.
    showPageTrouble(state, fallbackUrl = browser.snapshot().currentBrowserUrl) {
      if (state.error) showEmbeddedBrowserError(state.url || fallbackUrl, state.error, state);
      else showEmbeddedBrowserLoadState(state);
      return Boolean(state.error || state.loadState?.recoveryRequired);
    },
    coveredPageId,
    recoverBrowserLoad,
    showTaskRestoreError,
  };
}

/** Says what the buttons of the card do. */
export function wireFallbackCard(page: PageParts): void {
  const { browser } = page.stores;
  const toast = (text: string) => feature('toast').show(text);
  const recover = (action: 'reload' | 'keep-waiting', card: BrowserFallbackCard) =>
    page.browser.recoverBrowserLoad(action, card).catch(() => toast('This page could not be reloaded.'));

  feature('browserFallback').configure({
    keepWaiting: (card) => recover('keep-waiting', card),
    retry(card) {
      // The order decides: a card's own retry wins, then the host reloads a recorded load, and
      // only what remains is opened anew from its address.
      if (card.onRetry) return card.onRetry();
      if (card.kind === 'load') return recover('reload', card);
      // Read at the moment of the click, so the new attempt follows the tab as it is now and not
      // as it was when the page failed.
      const { currentBrowserUrl, activeBrowserIncognito: incognito } = browser.snapshot();
      const taskContext = page.browser.taskOwnsBrowserDocument();
      const options = { reuseActivePage: true, incognito, taskContext };
      return page.browser.openInAppBrowser(card.url || currentBrowserUrl, '', options);
    },
    async openDefault(url) {
      // A missing host function, a rejected call and an answer that isn't ok all end in the same
      // toast.
      const opened = await window.orvanBrowser?.openExternalUrl?.(url).catch(() => null);
      if (!opened?.ok) toast('Your default browser could not be opened.');
    },
  });
}

/**
 * The address as the card shows it. What is no address of ours stays as the host named it: it must not turn
 * into a search.
 */
function shownAddress(address: string): string {
  return directBrowserUrl(address) || address;
}

function textsOf({ phase, rendererReason }: LoadStateSnapshot): CardTexts {
  const isOutOfMemory = rendererReason === 'oom' || rendererReason === 'memory-eviction';
  // The memory reasons count only for an exited renderer: "renderer-exited" with "oom" gives
  // OUT_OF_MEMORY, but "stopped" with "oom" keeps the texts of "stopped".
  return phase === 'renderer-exited' && isOutOfMemory ? OUT_OF_MEMORY : (TEXTS_OF_PHASES[phase] ?? SLOW);
}

function isNetworkPhase(phase: LoadPhase): boolean {
  // Goes by the prefix, so a phase newly named "network-…" is treated as network trouble without a
  // change here.
  return phase.startsWith('network-');
}

function needsNetworkRecovery(loadState: LoadStateSnapshot | undefined): boolean {
  // A network phase alone isn't enough. Without recoveryRequired, or without any load state, an
  // error gets the ordinary error card.
  return loadState?.recoveryRequired === true && isNetworkPhase(loadState.phase);
}
