// Joins the music widget to the tabs, to Home and to the answers of tasks.
import { errorMessage } from '#shared/coded-error.ts';
import { type MediaProvider, mediaProviderHosts } from '#shared/tabs/pages.ts';
import type { MusicWidget } from '../../contracts/providers/music.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { openInItsSpace } from '../tabs/contract.ts';

const PROBE_TIMEOUT_MS = 1500;

export function createPageMusic(page: PageParts): MusicWidget {
  const host = window.orvanBrowser;
  const { getUiPreference, setUiPreference } = window.OrvanPreferenceStorage;

  async function showPlayer(service: MediaProvider): Promise<unknown> {
    const found = await host?.revealMediaPage?.(service).catch(() => undefined);
    if (found) page.browser.handleOpenBrowserPages(found.pages);
    if (found?.ok) return openInItsSpace(page, found.page);
    const options = { taskContext: false, reuseExactUrl: true, backgroundRetention: 'media' } as const;
    return page.browser.openShortcutUrl(`https://${mediaProviderHosts[service]}/`, options);
  }

  const music = feature('music').init({
    apiRequest: window.OrvanApi.request,
    getUiPreference,
    setUiPreference,
    revealProgressiveFeature: (name) => page.shellChrome.revealProgressiveFeature(name),
    showPlayer: (service) => showPlayer(service).catch(reportError),
    supportsProtectedPlayback,
    openExternalUrl: async (url) => host?.openExternalUrl?.(url),
    announce: (text) => feature('toast').show(text),
  });
  page.lifetime.add(music.dispose);
  return music;
}

export function startMusic(page: PageParts): void {
  const { music } = page;
  page.answerActions.offer<'music'>({ toggle_music: music.toggleMedia });
  page.homeCardLaunch.offer({
    music: ({ command = '', defaultValue = '' }) =>
      page.home
        .runHomeMusicExample(command, defaultValue)
        .catch((error) => feature('toast').show(errorMessage(error))),
  });
}

async function supportsProtectedPlayback(): Promise<boolean> {
  const audio = {
    initDataTypes: ['cenc'],
    audioCapabilities: [{ contentType: 'audio/mp4; codecs="mp4a.40.2"' }],
  };
  const access = navigator.requestMediaKeySystemAccess?.('com.widevine.alpha', [audio]).catch(() => null);
  return Boolean(
    await Promise.race([access, new Promise((resolve) => setTimeout(resolve, PROBE_TIMEOUT_MS))]),
  );
}
