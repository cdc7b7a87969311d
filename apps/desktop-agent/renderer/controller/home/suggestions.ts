// What Home offers beside its composer: quick actions, shortcuts, the invitation, and which services are ready.
import { savedAppMatchesHost } from '#shared/home/contract.ts';
import type { ConnectionReadiness } from '../../contracts/home/operations.ts';
import type { HomeSuggestionsLoader } from '../../contracts/home/quick-actions.ts';
import { onPageEvent } from '../../page/utilities/page-events.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

export function createHomeSuggestions(): HomeSuggestionsLoader {
  return feature('homeSuggestionsController').create({
    load: ({ retry }) =>
      retry
        ? window.OrvanApi.json('/api/suggestions/retry', { method: 'POST' })
        : window.OrvanApi.json('/api/suggestions'),
    recoverStorage: (configuration) => feature('secureStorageRecovery').recover(configuration),
    renderDefaultCards: feature('homeCardsData').init().renderDefaultHomeCards,
    renderShortcuts: feature('personalShortcuts').render,
  });
}

export function startHomeSuggestions(page: PageParts): void {
  const { lifetime, homeSuggestions: suggestions } = page;
  feature('homeCards').configure({ onRetry: () => void suggestions.refresh({ retry: true }) });
  feature('personalShortcuts').configure({
    onOpenShortcut: (url) => page.browser.openShortcutUrl(url, { taskContext: false }),
    onManageConnections: () => page.documents.enterInternalPreferencesBrowser('connections'),
  });
  lifetime.add(suggestions.dispose);
  const refresh = () => void suggestions.refresh({ preserveVisible: true });
  lifetime.add(onPageEvent('account-changed', refresh));
  // The account may have been set up in Preferences, which is a page of its own.
  const stop = window.orvanBrowser?.onServiceConnected?.(refresh);
  if (stop) lifetime.add(stop);
  void suggestions.refresh();
}

/** Offers to invite friends: on Home, in the profile menu and beside Preferences. */
export async function offerInvitation({ lifetime }: PageParts): Promise<void> {
  const info = await window.orvanBrowser?.getAppInfo?.().catch(() => null);
  if (info?.usesOwnService) return;
  const onInvite = () => feature('inviteFriends').open();
  const menu = window.OrvanRenderer.surfaceState('control-center');
  feature('homeFeedback').configure({ onInvite });
  menu.patch('profile-invite-friends', { hidden: false });
  lifetime.add(menu.on('profile-invite-friends', 'click', onInvite));
}

/** Tells which services are ready. One that is used through its website is, once it is saved as an app. */
export function createConnectionReadiness(): ConnectionReadiness {
  let isGoogleReady = false;

  async function refreshBrowserConnectionReadiness(): Promise<void> {
    // The sidebar's list leaves out the music players, and a Preferences page has none.
    const { apps = [] } = (await window.OrvanApi.json('/api/saved-apps').catch(() => null)) ?? {};
    const { setReadiness } = feature('connectionPresentation');
    setReadiness('calendar', isGoogleReady);
    setReadiness('gmail', isGoogleReady || apps.some(({ serviceKey }) => serviceKey === 'gmail'));
    setReadiness('drive', isGoogleReady || savedAppMatchesHost(apps, 'drive.google.com'));
    setReadiness('stripe', savedAppMatchesHost(apps, 'stripe.com'));
    setReadiness('spotify', savedAppMatchesHost(apps, 'spotify.com'));
    setReadiness('youtubeMusic', savedAppMatchesHost(apps, 'music.youtube.com'));
  }

  return Object.freeze<ConnectionReadiness>({
    refreshBrowserConnectionReadiness,
    setGoogleSessionReady(isReady) {
      isGoogleReady = isReady;
    },
  });
}
