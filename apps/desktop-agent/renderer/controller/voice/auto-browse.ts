// What a spoken browsing command does in this window.
import { isGeneralSpace } from '#shared/home/spaces.ts';
import { isPreferencesRoute } from '#shared/tabs/internal-documents.ts';
import { mediaProviderForUrl, mediaProviderHosts } from '#shared/tabs/pages.ts';
import type { AutoBrowseContext } from '#shared/voice/auto-browse.ts';
import type { AutoBrowse, AutoBrowseActions } from '../../contracts/voice/auto-browse.ts';
import { brandText } from '../../page/utilities/brand-text.ts';
import { normalizeBrowserUrl } from '../../page/utilities/url-utils.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { openInItsSpace } from '../tabs/contract.ts';
import { waitForAutoBrowseTabReady } from './tab-readiness.ts';

const MUSIC_HOME = `https://${mediaProviderHosts.youtube_music}/`;

export function createAutoBrowse(page: PageParts): AutoBrowse {
  return window.OrvanAutoBrowseVoice.create({
    voiceInput: page.voiceInput,
    apiRequest: window.OrvanApi.request,
    getContext: () => contextOf(page),
    actions: createActions(page),
    setPresentation: feature('browserAutoBrowseControl').setPresentation,
  });
}

export function offerAutoBrowse(page: PageParts): void {
  const control = feature('browserAutoBrowseControl');
  page.lifetime.add(
    control.setHandler(() => {
      // Two listeners would hear each other.
      if (!page.autoBrowse.isActive() && page.voiceMode.getVoiceModeState() !== 'idle')
        page.voiceMode.leaveVoiceMode();
      page.autoBrowse.toggle();
    }),
  );
  control.setActionHandlers({
    pause: () => page.autoBrowse.pause(),
    resume: () => page.autoBrowse.resume(),
    stop: () => page.autoBrowse.stop({ silent: false }),
  });
}

function contextOf({ stores }: PageParts): AutoBrowseContext {
  const { openBrowserPageState, activeBrowserViewId, currentBrowserUrl } = stores.browser.snapshot();
  const { activeSpaceId } = stores.workspace.snapshot();
  return {
    openTabs: openBrowserPageState.map(({ id, url, title }) => ({
      id,
      url: url ?? '',
      title: title ?? '',
      active: id === activeBrowserViewId,
    })),
    conversationMessages: [],
    currentTabId: activeBrowserViewId,
    currentUrl: currentBrowserUrl || null,
    workspaceId: activeSpaceId,
    spaces: feature('spaceList')
      .available()
      .map((space) => {
        const isGeneral = isGeneralSpace(space);
        const isCurrent = isGeneral ? activeSpaceId === null : space.id === activeSpaceId;
        return { id: space.id, name: space.name, isGeneral, isCurrent };
      }),
    savedApps: feature('savedApps')
      .getSavedAppsState()
      .slice(0, 20)
      .map(({ id, title, url }) => ({ id, title, url })),
  };
}

function createActions(page: PageParts): AutoBrowseActions {
  const { browser } = page.stores;

  function checkNotStopped(): void {
    if (!page.autoBrowse.isActive()) throw new Error('Auto Browse was stopped');
  }

  const navigateAutoBrowse: AutoBrowseActions['navigate'] = async ({ destination, pageRequest }) => {
    checkNotStopped();
    let tabId = '';
    const isOpened = await page.browser.openNewBrowserTab({
      url: destination,
      disposition: 'foreground-tab',
      taskContext: false,
      onCreated: (id) => {
        tabId = id;
      },
    });
    if (!isOpened) throw new Error('Could not open the destination tab');
    checkNotStopped();
    if (!tabId) throw new Error('The destination tab was not created');
    if (!pageRequest) return tabId;
    await waitForAutoBrowseTabReady(browser, tabId, normalizeBrowserUrl(destination));
    return handOver(tabId, pageRequest);
  };

  /** Gives the request to the agent, about the address that it sees, after all redirects. */
  async function handOver(tabId: string, pageRequest: string): Promise<string> {
    const url = await confirmAutoBrowseNativePage(tabId);
    checkNotStopped();
    browser.patch({ currentBrowserUrl: url });
    return handoffAutoBrowse(tabId, pageRequest, url);
  }

  async function handoffAutoBrowse(tabId: string | null, pageRequest: string, url?: string): Promise<string> {
    if (!tabId || !pageRequest) throw new Error('The destination Ask panel is not ready');
    page.assistant.activateBrowserAssistantThread(tabId, { forceOpen: true, url });
    if (browser.snapshot().activeBrowserViewId !== tabId)
      throw new Error('The destination tab is no longer active');
    page.assistant.setBrowserComposerOpen(true, { focus: false, surfaceSyncDuration: 0 });
    await page.askComposer.send(pageRequest);
    return tabId;
  }

  return {
    navigate: navigateAutoBrowse,
    async navigateMusic({ pageRequest }) {
      const { activeBrowserViewId, openBrowserPageState } = browser.snapshot();
      const players = openBrowserPageState.filter(({ url }) => mediaProviderForUrl(url) === 'youtube_music');
      const player = players.find(({ id }) => id === activeBrowserViewId) ?? players.at(-1);
      if (!player) return navigateAutoBrowse({ destination: MUSIC_HOME, pageRequest });
      await openInItsSpace(page, player);
      checkNotStopped();
      return handOver(player.id, pageRequest);
    },
    handoff({ pageRequest }) {
      const { activeBrowserViewId } = browser.snapshot();
      if (activeBrowserViewId && page.assistant.canOpenBrowserComposer())
        return handoffAutoBrowse(activeBrowserViewId, pageRequest);
      // Without a conversation beside the page nobody would see the answer.
      return page.turns.startNewTask(pageRequest);
    },
    async activateOpenTab({ tabId }) {
      const tab = browser.listedPage(tabId);
      if (!tab) return false;
      await openInItsSpace(page, tab);
      return browser.snapshot().activeBrowserViewId === tabId;
    },
    navigateHome: () => page.navigation.handleHomeNavigation(),
    openRecentTasks: () => page.recentTasks.showTaskHistory(),
    openRecentTask({ taskId }) {
      if (!page.recentTasks.getTaskSwitcherHistoryItems().some(({ id }) => id === taskId)) return false;
      void page.browser.openTaskDocument(taskId, { forceHistoryRestore: true });
      return true;
    },
    openInternalRoute: ({ route }) => navigateAutoBrowseInternal(page, route),
    async switchSpace({ spaceId }) {
      if (
        !feature('spaceList')
          .available()
          .some(({ id }) => id === spaceId)
      )
        return false;
      return page.spaces.activate(spaceId);
    },
  };
}

async function confirmAutoBrowseNativePage(viewId: string): Promise<string> {
  const response = await window.OrvanApi.request('/api/auto-browse/page-ready', {
    method: 'POST',
    body: { viewId },
  });
  const reply = await response.json();
  if (response.ok && reply.ok) return reply.url;
  throw new Error(('error' in reply && reply.error) || 'The destination tab did not become ready');
}

/**
 * Opens a page of the application by its spoken name. "appearance" is left out: nobody looks for it by voice.
 */
function navigateAutoBrowseInternal(page: PageParts, route: string): unknown {
  if (route === 'tasks') return page.todos.openTasksPage();
  if (route === 'account') return page.documents.enterInternalPreferencesBrowser('preferences', 'account');
  if (isPreferencesRoute(route) && route !== 'appearance')
    return page.documents.enterInternalPreferencesBrowser(route);
  throw new Error(brandText('That {{BRAND_NAME}} destination is unavailable.'));
}
