import type { ShellWindow, Submenu } from '#shell/types/index.ts';
import { runsWithoutDisplay } from '../app/display.ts';
import { runningBuild } from '../app/newer-install.ts';
import type { Host, HostArea } from '../area.ts';
import { applicationMenu } from './commands/application-menu.ts';
import { browserShortcuts } from './commands/browser-shortcuts.ts';
import { createShellCommands, type OfferedCommands, runCommand } from './commands/commands.ts';
import { typeIntoChosenTab } from './commands/into-field.ts';
import { createKeyRouter, type Shortcut } from './commands/key-router.ts';
import type { AppWindows } from './contract.ts';
import { ensureMacOSDockVisibility } from './dock.ts';
import { createFirstWindowPlace } from './first-window-place.ts';
import { answerInternalActions } from './internal-actions.ts';
import { followLaunches } from './launch/follow-launches.ts';
import { createLaunchQueue, routeBrowserDeepLink } from './launch/launch-queue.ts';
import { createLostWindows } from './lost-windows.ts';
import { createOnboardingWindowPresentation } from './onboarding-window.ts';
import { createPageRecovery } from './page-recovery.ts';
import { createShellWindows, tabsOfWindows } from './shell-windows.ts';
import { createDraggedOutWindows } from './tear-off/dragged-out-windows.ts';
import { connectTearOff, warn } from './tear-off/tear-off-methods.ts';
import { createWindowListeners, type WindowListeners } from './window-listeners.ts';
import { answerWindowMethods, publishWindowState } from './window-methods.ts';
import { createWorkspaceWindows, type WorkspaceWindows } from './workspace-windows.ts';

const { platform } = process;

export function create(host: Host): HostArea<AppWindows> {
  const { areas, shell, settings, bridge, processes, installation } = host;
  const { frontend } = processes;
  const workspace = createWorkspaceWindows();
  const listeners = createWindowListeners();
  const onboarding = createOnboardingWindowPresentation(shell.screens);
  const queue = createLaunchQueue({
    readyWindow,
    events: bridge.events,
    delivered: (window) => lostWindows.staysInFront(window),
  });
  const showInDock = () => ensureMacOSDockVisibility(shell.application.dock, platform);
  const windows = createShellWindows({
    windows: shell.windows,
    screens: shell.screens,
    workspace,
    listeners,
    tabs: tabsOfWindows(() => areas.tabs, shell.dialogs),
    onboarding,
    firstPlace: createFirstWindowPlace({
      registry: workspace.registry,
      preferences: host.preferences,
      showsOnboarding: () => listeners.ask('showsOnboarding') === true,
    }),
    mayClose: (window) => areas.downloads.mayClose(window),
    title: settings.orvanProductName,
    theme: host.theme,
    pageScripts: () => [bridge.pageScript()],
    fill: frontend.loadFrontend,
    showInDock,
    showError: host.showError,
    quitting: host.quitting,
    inBackground: settings.inBackground,
  });
  const draggedOut = createDraggedOutWindows({
    windows,
    workspace,
    frontend,
    screens: shell.screens,
    platform,
    warn,
  });
  const lostWindows = createLostWindows({
    workspace,
    windows: () => windows,
    draggedOut: () => draggedOut,
    tabs: () => areas.tabs,
    events: bridge.events,
    engineIsLost: () => !shell.application.engine,
  });
  const recoverPage = createPageRecovery({
    fill: draggedOut.fill,
    dialogs: shell.dialogs,
    diagnostics: host.diagnostics,
    quitting: host.quitting,
  });
  const { keys, commands, offered, installKeysAndMenu } = createKeysAndMenu(host, workspace, listeners);

  /**
   * The current window, once its page can take tabs. The saved ones are listed before a page loads, so it has them by
   * then.
   */
  function readyWindow(): ShellWindow | undefined {
    const window = workspace.current;
    if (!window || window.page.state.loading || !processes.runtime.appUrl) return undefined;
    return frontend.isNavigationReady(window) ? window : undefined;
  }

  function connect(): void {
    answerWindowMethods(bridge.mainIpc, { platform, onboarding, system: shell.system });
    answerInternalActions(bridge.mainIpc, {
      tabs: areas.tabs,
      events: bridge.events,
      clipboard: host.nativeClipboard,
      activeProfileId: () => host.profile.activeLocalProfileId,
      typeIntoChosenTab: (window) => runCommand(() => typeIntoChosenTab(window, areas.tabs)),
    });
    connectTearOff(host, draggedOut);
    frontend.onNavigationReady(queue.flushStartupNavigations);
    listeners.listen({
      leaving: lostWindows.windowCloses,
      opened(window) {
        lostWindows.follow(window.page);
        recoverPage(window);
        publishWindowState(window, bridge.events);
        keys.watchKeys(window.page);
        // Over Home as over a website; what lies around that has no zoom.
        window.page.on('zoom-requested', (zoom) => {
          const isWebsite = areas.tabs.selectedIn(window)?.view.state.visible;
          if (!isWebsite) commands.sendTabCommand({ action: 'zoom', zoom }, window);
        });
        // A page can say that it is ready while it still counts as loading.
        window.page.on('loading', queue.flushStartupNavigations);
      },
      focused(window) {
        keys.refreshKeys(window.views);
        queue.flushStartupNavigations();
      },
      closed: queue.flushStartupNavigations,
    });
    areas.tabs.listen({
      created({ view }) {
        keys.watchKeys(view);
        lostWindows.follow(view);
      },
      shown: ({ view }) => keys.refreshKeys([view, view.window.page]),
      // As a tab does when its page enters or leaves full screen.
      resized: ({ view }) => keys.refreshKeys([view, view.window.page]),
      interceptAddress: (_tab, url) => routeBrowserDeepLink(url, queue),
    });
  }

  return {
    service: {
      ...windows,
      bringWindowsBack: lostWindows.bringWindowsBack,
      openSavedWindows: lostWindows.openSavedWindows,
      openWindowFor: lostWindows.openWindowFor,
      workspace,
      draggedOut,
      fill: draggedOut.fill,
      commands,
      listen: listeners.listen,
      addShortcut: keys.addShortcut,
      watchKeys: keys.watchKeys,
      refreshKeys: keys.refreshKeys,
      offerCommands: (more) => void Object.assign(offered, more),
      mayQuit: async () =>
        (await areas.downloads.confirmQuit()) &&
        (await areas.tabs.askToLeave(areas.tabs.all(), 'application')),
      followLaunches: (launches) =>
        followLaunches(launches, {
          build: runningBuild(installation),
          application: shell.application,
          queue,
          reopenOrvanWindow: windows.reopenOrvanWindow,
          isUnseen: runsWithoutDisplay(),
          isEnding: () => platform !== 'darwin' && windows.areClosing(),
        }),
    },
    connect,
    start: {
      beforeWindow: [
        { run: installKeysAndMenu },
        { run: showInDock, warning: 'Could not restore macOS Dock visibility.' },
      ],
    },
  };
}

function createKeysAndMenu(host: Host, workspace: WorkspaceWindows, listeners: WindowListeners) {
  const { areas, shell, settings } = host;
  const { events } = host.bridge;
  const { frontend } = host.processes;
  const offered: Partial<OfferedCommands> = {};
  const selectedIn = (window: ShellWindow | undefined) => areas.tabs.selectedIn(window);
  let shortcuts: readonly Shortcut[] = [];
  let menu: readonly Submenu[] = [];

  const commands = createShellCommands({
    platform,
    workspace,
    focusedWindow: () => shell.windows.focused,
    tabs: () => areas.tabs,
    events,
    frontend,
  });
  const keys = createKeyRouter({
    workspace,
    tabOf: (view) => areas.tabs.forView(view),
    selectedIn,
    browserShortcuts: () => shortcuts,
    // No window has a bar for the menu.
    altTapped: (window) =>
      platform !== 'darwin' && shell.menus.popup(menu, { window, at: { x: 0, y: 0 }, byKey: true }),
  });

  /** Gives the commands their keys and the menu, when every area has offered its own. */
  function installKeysAndMenu(): Promise<void> {
    const common = { platform, commands, offered };
    shortcuts = browserShortcuts({
      ...common,
      tabs: areas.tabs,
      events,
      isDraggedOutWindow: (window) => listeners.ask('isDraggedOutWindow', window),
    });
    menu = applicationMenu({
      ...common,
      productName: settings.orvanProductName,
      isSourceDesktop: settings.isSourceDesktop,
      workspace,
      selectedIn,
      typedIn: keys.typedIn,
      quit: async () => (await areas.windows.mayQuit()) && shell.application.quit(),
    });
    return shell.menus.setApplicationMenu(menu);
  }

  return { keys, commands, offered, installKeysAndMenu };
}
