// Tabs that the UI asks for by their purpose: a service's sign-in page, and the music player.
import { BRAND_NAME } from '#shared/brand-config.ts';
import { mediaProviderForUrl, mediaProviderHosts } from '#shared/tabs/pages.ts';
import type { RevealedMediaPage } from '#shared/tabs/requests.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import type { MainIpc } from '../bridge/main-ipc.ts';
import type { AppWindows } from '../windows/contract.ts';
import type { Tabs } from './contract.ts';
import { browserPageDestination } from './tab.ts';

export function answerSpecialPageMethods(
  ipc: MainIpc,
  tabs: Tabs,
  windows: Pick<AppWindows, 'workspace' | 'focusOrvanWindow'>,
): void {
  ipc.handle('orvan-app:open-authorization-url', async (_, address) => {
    const url = parseWebUrl(address);
    if (!url) return { ok: false, error: 'The authorization URL is invalid.' };
    const pageId = await openAuthorizationPage(tabs, windows.workspace.current, url.href);
    await windows.focusOrvanWindow();
    return { ok: true, pageId };
  });
  ipc.handle('orvan-browser:reveal-media-page', (_, provider) =>
    revealMediaBrowserPage(tabs, windows.workspace.current, provider),
  );
}

/**
 * Opens a page to sign in on: always a new tab, among the person's own cookies. The UI selects it, like a
 * page that a link opened.
 */
async function openAuthorizationPage(
  tabs: Tabs,
  window: ShellWindow | undefined,
  url: string,
): Promise<string> {
  const options = { url, title: 'Sign in', authentication: true, activate: false };
  const tab = window && tabs.get((await tabs.createNativeBrowserPage(window, options)).id);
  if (!tab) throw new Error(`Could not open the authorization tab in ${BRAND_NAME}.`);
  await tabs.presentLinkedBrowserPage(tab, 'foreground-tab');
  return tab.id;
}

/** Finds the player's tab, one that is playing first, and lists it if it was out of sight. The UI selects it. */
function revealMediaBrowserPage(
  tabs: Tabs,
  window: ShellWindow | undefined,
  provider: string,
): RevealedMediaPage {
  const pages = () => tabs.listOpenBrowserPages(window);
  if (!Object.hasOwn(mediaProviderHosts, provider))
    return { ok: false, error: 'Unsupported music provider.', pages: pages() };
  const [player] = (window ? tabs.inWindow(window) : [])
    .filter((tab) => !tab.incognito && mediaProviderForUrl(browserPageDestination(tab)) === provider)
    .sort(
      (a, b) =>
        Number(b.view.state.audible) - Number(a.view.state.audible) || b.lastActivatedAt - a.lastActivatedAt,
    );
  if (!player) return { ok: false, error: 'No active music player was found.', pages: pages() };
  player.backgroundRetention = 'media';
  player.userVisible = true;
  tabs.emitOpenBrowserPages();
  return { ok: true, page: tabs.browserViewState(player), pages: pages() };
}
