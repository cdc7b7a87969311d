// The toolbar's Save to Space button, and the tabs that "Add app" opened, which save their site by themselves.
import { errorMessage } from '#shared/coded-error.ts';
import { isWebUrl } from '#shared/tabs/addresses.ts';
import type { PageListEntry } from '#shared/tabs/pages.ts';
import type { CurrentPage } from '../../contracts/home/spaces.ts';
import type { AppSaveIntent } from '../../contracts/tabs/pages/browser-page-session.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

/**
 * How long a page has to stay to be saved. Then it is where the user wanted to go, and no stop of a redirect.
 */
const SETTLE_MS = 900;

const SIGN_IN_HOST = /^(?:accounts?|auth|login|signin|sso)\.|^appleid\.apple\.com$/;
const SIGN_IN_PATH = /\/(?:auth|authorize|log-?in|oauth|saml|sign-?in|sso)(?:\/|$)/i;
const SIGN_IN_TITLE = /\b(?:choose an account|log ?in|sign ?in|single sign-on|authentication)\b/i;

function isSignInPage(address: string, title: string): boolean {
  const url = URL.parse(address);
  return (
    !!url && (SIGN_IN_HOST.test(url.hostname) || SIGN_IN_PATH.test(url.pathname) || SIGN_IN_TITLE.test(title))
  );
}

/** Whether a page is there, and no card stands in its place. */
function isLoaded({ url, loading, loadState, incognito }: PageListEntry): boolean {
  const isWell = loadState?.recoveryRequired === false && ['ready', 'stopped'].includes(loadState.phase);
  return !incognito && !loading && isWell && isWebUrl(url);
}

const withoutFragment = (url: string) => url.replace(/#.*/, '').replace(/\/$/, '');

export function startSaveToSpace({
  stores: { browser, workspace, view },
  browserEvents,
  lifetime,
}: PageParts): void {
  const { pendingAppSaveIntents: intents, pendingAppSaveTimers: timers } = browser.resources;
  const button = feature('browserSaveApp');
  const flow = feature('savedAppSaveFlow').createSavedAppSaveFlow(currentPage);
  let isSaving = false;
  let shown = '';
  let announcedSignIn = '';

  function currentPage(): CurrentPage {
    const now = browser.snapshot();
    // Behind a page of ours, such as the list of tasks, the last website keeps its address.
    const isWebsiteShown = workspace.snapshot().browserDocumentOwner !== 'none';
    return {
      id: now.activeBrowserViewId ?? '',
      url: isWebsiteShown ? now.currentBrowserUrl : '',
      incognito: now.activeBrowserIncognito,
      // The panel may tell of a recording there.
      title:
        browser.listedPage(now.activeBrowserViewId)?.title || (view.browserPanelTitle?.textContent ?? ''),
      faviconUrl: now.currentBrowserFavicon,
    };
  }

  function updateBrowserSaveAppState(): void {
    const described = flow.describePage();
    const state = JSON.stringify([described, isSaving]);
    if (state === shown) return;
    shown = state;
    button.setPage(described);
    button.setBusy(isSaving);
  }

  async function save(work: () => Promise<void>, explain: (failure: unknown) => string): Promise<void> {
    isSaving = true;
    updateBrowserSaveAppState();
    await work().catch((failure) => feature('toast').show(explain(failure)));
    isSaving = false;
    updateBrowserSaveAppState();
  }

  function cancelTimer(pageId: string): void {
    clearTimeout(timers.get(pageId)?.timer);
    timers.delete(pageId);
  }

  /** Saves the apps whose pages have loaded. Whoever has gone on to another tab still wants them. */
  function onPagesListed(pages: readonly PageListEntry[]): void {
    for (const page of pages) {
      const intent = intents.get(page.id);
      if (intent && isLoaded(page)) awaitSettling(page, intent);
    }
  }

  function awaitSettling({ id, url, title }: PageListEntry, intent: AppSaveIntent): void {
    const { spaceName } = intent;
    const address = withoutFragment(url);
    if (isSignInPage(url, title)) {
      cancelTimer(id);
      if (announcedSignIn !== address)
        feature('announcements').announce(`Finish signing in. ${spaceName} will save the App after login.`);
      announcedSignIn = address;
      return;
    }
    if (timers.get(id)?.url === address) return;
    cancelTimer(id);
    timers.set(id, { url: address, timer: setTimeout(complete, SETTLE_MS) });

    function complete(): void {
      timers.delete(id);
      const page = browser.listedPage(id);
      const isSettled = page && isLoaded(page) && withoutFragment(page.url) === address;
      if (intents.get(id) !== intent || !isSettled) return;
      intents.delete(id);
      if (!flow.describePage(page).canSave) {
        feature('toast').show(`Sites on your computer or local network can’t be added to ${spaceName}.`);
        return;
      }
      void save(
        () => flow.saveCurrentPageToApps(intent, page),
        () => `Could not add this App to ${spaceName}. Use Save to Space to retry.`,
      );
    }
  }

  button.configure({
    onClick() {
      feature('pageCover').dismissPopovers();
      return save(
        flow.chooseSpaceForCurrentPageSave,
        (failure) => errorMessage(failure) || 'Could not save this page. Try again.',
      );
    },
  });
  for (const source of [browser, workspace, feature('savedApps'), feature('spaceList')])
    lifetime.add(source.subscribe(updateBrowserSaveAppState));
  lifetime.add(browserEvents.on('pagesListed', onPagesListed));
  lifetime.add(() => [...timers.keys()].forEach(cancelTimer));
}
