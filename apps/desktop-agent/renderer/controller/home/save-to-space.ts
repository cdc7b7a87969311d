// The toolbar's Save to Space button, and the tabs that "Add app" opened, which save their site by themselves.
import { errorMessage } from '#shared/coded-error.ts';
import { isWebUrl } from '#shared/tabs/addresses.ts';
import type { TabState } from '#shared/tabs/pages.ts';
import type { CurrentPage } from '../../contracts/home/spaces.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

/** A page that stays this long is where the user wanted to go, and no stop of a redirect. */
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

  function currentPage(): CurrentPage {
    const now = browser.snapshot();
    return {
      id: now.activeBrowserViewId ?? '',
      url: now.currentBrowserUrl,
      incognito: now.activeBrowserIncognito,
      title: view.browserPanelTitle?.textContent ?? '',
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

  function onPageState({ id, url, title, loading, incognito }: TabState): void {
    const intent = intents.get(id);
    if (!intent || incognito || loading || !isWebUrl(url)) return;
    const { spaceName } = intent;
    if (isSignInPage(url, title)) {
      cancelTimer(id);
      feature('announcements').announce(`Finish signing in. ${spaceName} will save the App after login.`);
      return;
    }
    const address = withoutFragment(url);
    if (timers.get(id)?.url === address) return;
    cancelTimer(id);
    timers.set(id, { url: address, timer: setTimeout(complete, SETTLE_MS) });

    function complete(): void {
      timers.delete(id);
      const { activeBrowserViewId, browserLoading, browserLoadFailure, currentBrowserUrl } =
        browser.snapshot();
      const isSettled =
        !browserLoading && !browserLoadFailure && withoutFragment(currentBrowserUrl) === address;
      if (!intent || intents.get(id) !== intent || activeBrowserViewId !== id || !isSettled) return;
      intents.delete(id);
      void save(
        () => flow.saveCurrentPageToApps(intent),
        () =>
          flow.describePage().canSave
            ? `Could not add this App to ${spaceName}. Use Save to Space to retry.`
            : `Sites on your computer or local network can’t be added to ${spaceName}.`,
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
  lifetime.add(browserEvents.on('pageUpdated', onPageState));
  lifetime.add(() => [...timers.keys()].forEach(cancelTimer));
}
