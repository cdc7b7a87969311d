import { join } from 'node:path';

import { appendDiagnosticEvent, appendResourceDiagnostic } from '#common/logs/profile-logs.ts';
import { pause } from '#common/schedule.ts';
import { type KeptTasks, readKeptTasks } from '#shared/tabs/kept-tasks.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import type { Host, HostArea } from '../area.ts';
import { untilOpen } from '../processes/frontend.ts';
import { createTabArranging } from './arranging.ts';
import { createTabClosing } from './closing/closing.ts';
import { answerClosingMethods } from './closing/closing-methods.ts';
import { createTabMinimizing } from './closing/minimizing.ts';
import { followTyping } from './closing/unsent-text.ts';
import type { Tabs } from './contract.ts';
import { followPage } from './follow-page.ts';
import { createTabHistory } from './history/tab-history.ts';
import { answerTabMethods } from './host-methods.ts';
import { createInternalDocuments } from './internal/internal-documents.ts';
import { createTabKeyboard } from './keyboard.ts';
import { createTabLinks, installShellLinkRouting } from './links.ts';
import { HIDE_ERROR_PAGE } from './load/error-page.ts';
import { observeBrowserLoad } from './load/load-diagnostics.ts';
import { followTabDownloads } from './load/tab-downloads.ts';
import { createLocalFiles } from './local-files.ts';
import { createMemoryPressureReclaimer } from './memory/discarding.ts';
import { readResourcePressure } from './memory/memory-pressure.ts';
import { createResourceMonitor } from './memory/resource-monitor.ts';
import { createResourceSampler } from './memory/resource-sample.ts';
import { createTabNavigation } from './navigation.ts';
import { createTabOpening } from './opening.ts';
import { createPageDialogs } from './page-dialogs.ts';
import { createPageList } from './page-list.ts';
import { createPageViews } from './page-views.ts';
import { createAddressSecrets } from './session/address-secrets.ts';
import { createKeptCookies } from './session/kept-cookies.ts';
import { createLeftPages } from './session/left-pages.ts';
import { NOTE_LEFT_TEXT } from './session/page/page-program.ts';
import { createIncognitoSessionController } from './session/private-sessions.ts';
import { createTabRestoring } from './session/restoring.ts';
import { createTabSession } from './session/tab-session.ts';
import { createTabShowing } from './showing.ts';
import { createSpareView } from './spare-view.ts';
import { answerSpecialPageMethods } from './special-pages.ts';
import type { SurfaceCoordinator } from './surface-coordinator.ts';
import type { Tab } from './tab.ts';
import { createTabEvents, raiseTabEvents, type TabEvents } from './tab-events.ts';
import { createTabListeners } from './tab-listeners.ts';
import { createTabStore } from './tab-store.ts';

/** How long the start waits for a page that never comes up. */
const LONGEST_WAIT_MS = 30_000;

export function create(host: Host): HostArea<Tabs> {
  const { shell, bridge, profile, diagnostics, quitting } = host;
  const { workspace } = host.areas.windows;
  const windows = () => workspace.registry.windows;
  const { events } = bridge;

  const store = createTabStore(workspace);
  const listeners = createTabListeners();
  listeners.addPageScript(HIDE_ERROR_PAGE);
  listeners.addPageScript(NOTE_LEFT_TEXT);
  const coordinators = new WeakMap<ShellWindow, SurfaceCoordinator>();
  const surfaceOf = (window: ShellWindow) => coordinators.get(window);
  const localFiles = createLocalFiles({
    ownFolder: join(host.installation.applicationFolder, 'apps', 'desktop-agent'),
    secretFile: join(host.runtimeFolder, 'local-pages.key'),
  });
  const internalDocuments = createInternalDocuments({
    frontendUrl: () => host.processes.frontend.frontendUrl,
    bridgeScript: () => bridge.pageScript(),
    hasPasswordManager: () => host.areas.passwords.release.enabled,
    background: () => host.theme.blankBrowserBackground(),
  });
  const incognitoSessions = createIncognitoSessionController({
    partitions: shell.partitions,
    isPartitionInUse: (name) =>
      store.ordered().some((tab) => tab.partition === name && !('view' in tab && tab.view.state.closed)),
    onCleared(name) {
      buses.delete(name);
      listeners.tell('privatePartitionCleared', name);
    },
  });
  function tellPerson(notice: string, isLasting = false): void {
    const window = workspace.current;
    const event = isLasting ? 'orvan-window:lasting-notice' : 'orvan-window:later-notice';
    if (window) events.pushToWindow(window, event, notice);
  }
  const storage = () => host.credentials.secureStorage;
  const addressSecrets = createAddressSecrets({ storage });
  const session = createTabSession({ store, workspace, surfaceOf, addressSecrets, tellPerson });
  const conversations = () => readKeptTasks(host.preferences.getUiPreference('openTaskTabs'));
  const keepConversations = (all: KeptTasks) =>
    host.preferences.writeUiPreference('openTaskTabs', JSON.stringify(all));
  const leftPages = createLeftPages({ store, storage, tellPerson });
  const keptCookies = createKeptCookies({
    storage,
    partitions: shell.partitions,
    activeBrowserPartition: profile.activeBrowserPartition,
  });
  const ground = {
    leftPages,
    keptCookies,
    store,
    listeners,
    workspace,
    windows,
    session,
    events,
    localFiles,
    internalDocuments,
    incognitoSessions,
    quitting,
  };

  const pageList = createPageList({
    ...ground,
    surfaceOf,
  });
  const views = createPageViews({
    ...ground,
    shell,
    pageList,
    activeBrowserPartition: profile.activeBrowserPartition,
  });
  const spare = createSpareView({
    ...ground,
    views,
    currentWindow: () => (profile.activeLocalProfileId ? workspace.current : undefined),
  });
  const navigation = createTabNavigation({
    ...ground,
    pageList,
    partitions: shell.partitions,
    dialogs: shell.dialogs,
    isKnownSecure: (url) => history.knows(url.origin),
  });
  const keyboard = createTabKeyboard({ store, navigation, surfaceOf });
  const showing = createTabShowing({ ...ground, coordinators, pageList, navigation, keyboard });
  const arranging = createTabArranging({ ...ground, pageList });
  const closeTab = (tab: Tab) => (tab.userVisible ? closing.closeBrowserPage(tab.id) : views.removeTab(tab));
  const links = createTabLinks({
    ...ground,
    views,
    pageList,
    arranging,
    diagnostics,
    closeTab,
  });
  const opening = createTabOpening({ ...ground, views, spare, pageList, navigation, showing, arranging });
  const closing = createTabClosing({
    ...ground,
    views,
    spare,
    pageList,
    navigation,
    dialogs: shell.dialogs,
    conversations,
    keepConversations,
    openWindow: (place, fill) => host.areas.windows.openWindowFor(place, fill),
    engineIsLost: () => !shell.application.engine,
  });
  const restoring = createTabRestoring({ ...ground, views, pageList, navigation });
  const history = createTabHistory((urls) => {
    closing.forgetRecentlyClosed(urls);
    navigation.forgetPastPages(urls);
  });

  const discarding = createMemoryPressureReclaimer({ ...ground, pageList });
  const sampler = createResourceSampler({
    ...ground,
    readProcesses: async () => (await shell.system.memory()).processes,
    askRuntime: () => host.processes.runtime.link.send({ type: 'orvan-runtime:resource-sample' }),
  });
  const monitor = createResourceMonitor({
    readPressure: readResourcePressure,
    reclaim: discarding.reclaimMemory,
    sample: sampler.resourceSample,
    profileFolder: profile.activeProfileRoot,
    record: appendResourceDiagnostic,
  });

  const buses = new Map<string, TabEvents>();
  function tabEvents(privatePartition = ''): TabEvents {
    const bus = buses.get(privatePartition) ?? createTabEvents();
    buses.set(privatePartition, bus);
    return bus;
  }

  // First of all listeners, so that the others find the record up to date.
  listeners.listen({
    created(tab) {
      followPage(tab, { ...ground, pageList, navigation, diagnostics });
      links.routeLinksOf(tab);
      if (tab.internalDocument) return;
      raiseTabEvents(tab, tabEvents(tab.incognito ? tab.partition : ''));
      // A private tab is in no log. Its page may also end by itself, without being closed.
      if (tab.incognito) tab.view.on('closed', () => void incognitoSessions.clearIfUnused(tab.partition));
      else
        observeBrowserLoad(tab.view, tab.loadState, async (entry) =>
          appendDiagnosticEvent(profile.activeProfileRoot(), entry),
        );
    },
    partitionUsed: (partition) => followTabDownloads(partition, store),
  });
  listeners.listen(createPageDialogs(shell.dialogs, (tab) => listeners.ask('hasAgent', tab) === true));
  listeners.listen(history.listener);
  listeners.listen(leftPages.listener);
  listeners.listen(keptCookies.listener);

  const tabs: Tabs = Object.freeze({
    ...store,
    ...listeners,
    ...pageList,
    ...views,
    ...spare,
    ...navigation,
    ...keyboard,
    ...showing,
    ...arranging,
    ...links,
    ...opening,
    ...closing,
    ...createTabMinimizing({ ...ground, views, pageList }),
    ...discarding,
    restoreBrowserSessionState: restoring.restoreBrowserSessionState,
    suspendBrowserSessionSaves: session.suspendBrowserSessionSaves,
    tabEvents,
    resolveInternalDocument: internalDocuments.resolve,
    pageIdOf: (view) => store.forView(view)?.id,
    async closePageIn(view) {
      const tab = store.forView(view);
      await (tab ? closeTab(tab) : view.close());
    },
    get internalDocuments() {
      const isUi = ({ internalDocument: shown }: Tab) => shown !== null && shown.kind !== 'passwords';
      return store.all().flatMap((tab) => (isUi(tab) ? [tab.view] : []));
    },
    saveTabs: session.checkpointBrowserSessionForShutdown,
    awaitedWindows: session.awaitedWindows,
    otherWindowKeys: session.otherWindowKeys,
    conversations,
    keepTypedAddress: session.keepTypedAddress,
    noteWrittenBeside: session.noteWrittenBeside,
    windowIsBack: session.windowIsBack,
    attachWindow,
  } satisfies Tabs);

  function attachWindow(window: ShellWindow): void {
    installShellLinkRouting(window.page, {
      shellUrl: () => host.processes.frontend.frontendUrl,
      openLink: (url, disposition) =>
        events.pushToWindow(window, 'orvan-browser:context-open-link', { url, disposition }),
      popupOptions: (request) => listeners.ask('answerShellWindowOpen', window, request),
    });
    // Whoever types in a tab when the window's own page dies goes on there while that is loaded again.
    let isBroughtBack = false;
    window.page.on('crashed', () => {
      isBroughtBack = true;
      // Whoever writes in the window's own page goes on there, and not in a form of the tab.
      const isBack = showing.getBrowserSurfaceCoordinator(window).keepKeyboard();
      void untilOpen(window, host.processes.frontend).then(isBack);
    });
    // Tabs outlive the window's own page, and must not lie over the next one before it asks for them.
    window.page.on('committed', ({ mainFrame }) => {
      if (!mainFrame) return;
      const goesOn = isBroughtBack && store.selectedIn(window)?.view.state.focused;
      isBroughtBack = false;
      if (!goesOn) coordinators.get(window)?.suspend({ reason: 'shell-navigation' });
      // Of a list that is no longer there.
      tabs.setOpenings(window, []);
    });
    restoring.windowOpened(window);
  }

  /**
   * Opens the windows and tabs of the last session. A link of another program comes first, which the page opens as soon
   * as it can be told of it.
   */
  async function openRestoredTabs(): Promise<void> {
    await Promise.race([host.processes.frontend.firstNavigation, pause(LONGEST_WAIT_MS)]);
    await host.areas.windows.openSavedWindows();
    await restoring.openWaitingTabs();
  }

  return {
    service: tabs,
    connect() {
      shell.application.on('engine-lost', keptCookies.engineLost);
      followTyping(bridge.authorizedIpc, store);
      leftPages.answerPages(bridge.authorizedIpc);
      answerTabMethods(bridge.mainIpc, tabs, workspace);
      answerClosingMethods(bridge.mainIpc, tabs, workspace);
      answerSpecialPageMethods(bridge.mainIpc, tabs, host.areas.windows);
      history.answerHistoryMethods(bridge.mainIpc);
      // The one in front comes back in front, also when nobody could save it at the end.
      host.areas.windows.listen({ focused: session.scheduleBrowserSessionStateSave });
      // Not before somebody can ask for a tab: until then the page itself needs the engine's attention.
      host.processes.frontend.onNavigationReady(spare.scheduleBrowserViewPoolRefill);
    },
    listeners: { 'orvan-runtime:resource-result': sampler.runtimeAnswered },
    profileMembers: [
      { leave: spare.discardBrowserViewPool },
      history.profileMember,
      leftPages.profileMember,
      keptCookies.profileMember,
      addressSecrets.profileMember,
      restoring.profileMember,
    ],
    async profileActivated({ changed }) {
      await Promise.all([leftPages.read(), addressSecrets.read()]);
      if (changed) restoring.profileChanged();
    },
    start: {
      // Only the list, so that the page finds it whole when it first asks.
      beforePage: [{ run: () => restoring.restoreBrowserSessionState(workspace.current) }],
      afterPage: [{ run: () => void openRestoredTabs() }, { run: monitor.start }],
    },
    finish: () =>
      Promise.all([history.store?.flush(), leftPages.saved(), keptCookies.saved(), addressSecrets.saved()]),
    stop() {
      monitor.stop();
      spare.discardBrowserViewPool();
      localFiles.close();
    },
  };
}
