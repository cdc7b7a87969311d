import { join } from 'node:path';

import type { ShellWindow } from '#shell/types/index.ts';
import type { Host, HostArea } from '../area.ts';
import { createTabArranging } from './arranging.ts';
import { createTabClosing } from './closing/closing.ts';
import type { Tabs } from './contract.ts';
import { followPage } from './follow-page.ts';
import { answerTabMethods } from './host-methods.ts';
import { createInternalDocuments } from './internal/internal-documents.ts';
import { createTabLinks, installShellLinkRouting } from './links.ts';
import { createLocalFiles } from './local-files.ts';
import { createTabNavigation } from './navigation.ts';
import { createTabOpening } from './opening.ts';
import { createPageList } from './page-list.ts';
import { createPageViews } from './page-views.ts';
import { createIncognitoSessionController } from './session/private-sessions.ts';
import { createTabSession } from './session/tab-session.ts';
import { createTabShowing } from './showing.ts';
import { createSpareView } from './spare-view.ts';
import type { SurfaceCoordinator } from './surface-coordinator.ts';
import { createTabEvents, raiseTabEvents, type TabEvents } from './tab-events.ts';
import { createTabListeners } from './tab-listeners.ts';
import { createTabStore } from './tab-store.ts';

export function create(host: Host): HostArea<Tabs> {
  const { shell, bridge, profile, diagnostics, quitting } = host;
  const { workspace } = host.areas.windows;
  const windows = () => workspace.registry.windows;
  const { events } = bridge;

  const store = createTabStore(workspace);
  const listeners = createTabListeners();
  const coordinators = new WeakMap<ShellWindow, SurfaceCoordinator>();
  const localFiles = createLocalFiles(join(host.installation.applicationFolder, 'apps', 'desktop-agent'));
  const internalDocuments = createInternalDocuments();
  const incognitoSessions = createIncognitoSessionController();
  const session = createTabSession();
  const ground = {
    store,
    listeners,
    workspace,
    windows,
    session,
    events,
    localFiles,
    internalDocuments,
    quitting,
  };

  const pageList = createPageList({
    ...ground,
    surfaceOf: (window) => coordinators.get(window),
    productName: host.settings.orvanProductName,
  });
  const views = createPageViews({
    ...ground,
    shell,
    pageList,
    incognitoSessions,
    activeBrowserPartition: profile.activeBrowserPartition,
  });
  const spare = createSpareView({
    ...ground,
    views,
    currentWindow: () => (profile.activeLocalProfileId ? workspace.current : undefined),
  });
  const navigation = createTabNavigation({ ...ground, pageList, partitions: shell.partitions });
  const showing = createTabShowing({ ...ground, coordinators, pageList, navigation });
  const arranging = createTabArranging({ ...ground, pageList });
  const links = createTabLinks({ ...ground, views, pageList, arranging, diagnostics });
  const opening = createTabOpening({ ...ground, views, spare, pageList, navigation, showing, arranging });
  const closing = createTabClosing({ ...ground, views, spare, pageList, navigation });

  const buses = new Map<string, TabEvents>();
  function tabEvents(privatePartition = ''): TabEvents {
    const bus = buses.get(privatePartition) ?? createTabEvents();
    buses.set(privatePartition, bus);
    return bus;
  }

  // First of all listeners, so that the others find the record up to date.
  listeners.listen({
    created(tab) {
      followPage(tab, { ...ground, pageList, navigation, diagnostics, dialogs: shell.dialogs });
      links.routeLinksOf(tab);
      if (!tab.internalDocument) raiseTabEvents(tab, tabEvents(tab.incognito ? tab.partition : ''));
    },
  });

  const tabs: Tabs = Object.freeze({
    ...store,
    ...listeners,
    ...pageList,
    ...views,
    ...spare,
    ...navigation,
    ...showing,
    ...arranging,
    ...links,
    ...opening,
    ...closing,
    tabEvents,
    pageIdOf: (view) => store.forView(view)?.id,
    get internalDocuments() {
      return store.all().flatMap((tab) => (tab.internalDocument ? [tab.view] : []));
    },
    saveTabs: session.checkpoint,
    attachWindow,
  } satisfies Tabs);

  function attachWindow(window: ShellWindow): void {
    installShellLinkRouting(window.page, {
      shellUrl: () => host.processes.frontend.frontendUrl,
      openLink: (url, disposition) =>
        events.pushToWindow(window, 'orvan-browser:context-open-link', { url, disposition }),
      popupOptions: (request) => listeners.ask('answerShellWindowOpen', window, request),
    });
    // Tabs outlive the window's own page, and must not lie over the next one before it asks for them.
    window.page.on('committed', ({ mainFrame }) => {
      if (mainFrame) coordinators.get(window)?.suspend({ reason: 'shell-navigation' });
    });
  }

  return {
    service: tabs,
    connect: () => answerTabMethods(bridge.mainIpc, tabs, workspace),
    profileMembers: [{ leave: spare.discardBrowserViewPool }],
    start: { afterPage: [{ run: spare.scheduleBrowserViewPoolRefill }] },
    stop() {
      spare.discardBrowserViewPool();
      localFiles.close();
    },
  };
}
