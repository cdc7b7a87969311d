import { join } from 'node:path';

import { pause } from '#common/schedule.ts';
import { type AreaEntry, createAreas } from '#shared/areas.ts';
import type { Engine } from '#shell/engine/engine.ts';
import { createShell } from '#shell/shell.ts';
import { createDamageNotices } from './app/damage-notices.ts';
import { createHostDiagnostics } from './app/diagnostics.ts';
import { hostLog } from './app/host-log.ts';
import { createNativeClipboard } from './app/native-clipboard.ts';
import { configureNativeNotificationIdentity } from './app/native-notifications.ts';
import { createPageAutomation } from './app/page-automation.ts';
import { collectPreferenceKeys } from './app/preferences/preference-keys.ts';
import { createProfilePreferences } from './app/preferences/profile-preferences.ts';
import { answerPreferenceChannels, createUiPreferences } from './app/preferences/ui-preferences.ts';
import { readReleaseConfig } from './app/release-config.ts';
import { type Program, restartApplication } from './app/restart.ts';
import { createReturnNotice } from './app/return-notice.ts';
import { createShutDown } from './app/shut-down.ts';
import { showErrorWithSpareEngine } from './app/spare-engine-dialog.ts';
import type { StartStep } from './app/start.ts';
import { createTheme } from './app/theme.ts';
import type { AreaParts, Host, StartMoment } from './area.ts';
import { HOST_AREAS, type HostAreas } from './areas.ts';
import { createBridge } from './bridge/bridge.ts';
import type { BridgeSurfaces } from './bridge/surfaces.ts';
import { answerClipboardMethods } from './operations/clipboard-operations.ts';
import { TOOL_PAGE } from './page-tools/contract.ts';
import { PASSWORD_MANAGER_VIEW } from './passwords/contract.ts';
import { connectRuntime } from './processes/connect-runtime.ts';
import { createProcesses } from './processes/processes.ts';
import { createCredentials } from './profile/credentials/credentials.ts';
import { createLocalProfile } from './profile/local-profile.ts';
import { UI_PARTITION } from './windows/contract.ts';

/** The partitions of the application's own pages, which are never offered to page automation. */
const OWN_PARTITIONS: ReadonlySet<string> = new Set([
  UI_PARTITION,
  TOOL_PAGE.partition,
  PASSWORD_MANAGER_VIEW.partition,
]);

const LAST_WORK_LIMIT_MS = 8_000;

/** Puts the host together: its ground, then every area on it. Nothing is started yet. */
export function createHost(
  options: Pick<Host, 'installation' | 'settings'> & {
    readonly engine: Engine;
    readonly modelKey: string | undefined;
    /** Tells later launches that this instance is ending. */
    readonly turnLaunchesAway: () => void;
  },
): {
  readonly host: Host;
  readonly startSteps: (moment: StartMoment) => StartStep[];
  /** After the engine has died. */
  readonly windowsAreBack: () => void;
} {
  const { installation, settings, engine } = options;
  const runtimeFolder = join(settings.userDataFolder, 'runtime');
  const shell = createShell(engine);
  const { areas, allAreas } = createAreas(HOST_AREAS, (entry: AreaEntry<Host, AreaParts>) =>
    entry.create(host),
  );

  const preferenceKeys = collectPreferenceKeys(HOST_AREAS);
  const profilePreferences = createProfilePreferences(preferenceKeys);
  const profile = createLocalProfile(runtimeFolder, () => [
    profilePreferences,
    // Whether reports may be sent is the profile's choice.
    { enter: () => diagnostics.reports.configure() },
    ...allAreas().flatMap((area) => area.profileMembers ?? []),
  ]);
  const preferences = createUiPreferences(preferenceKeys, () => profilePreferences.active, {
    announce: (change) => bridge.events.pushToAll('orvan-ui-preferences:changed', change),
    themeModeChanged: () => theme.applyStoredTheme(),
    diagnosticsChanged: () => diagnostics.reports.configure(),
  });
  const { crashReportUrl } = readReleaseConfig(installation);
  const diagnostics = createHostDiagnostics({
    installation,
    settings,
    enabled: () => preferences.isEnabled('diagnosticsEnabled'),
    reportAddress: crashReportUrl,
  });
  const shutDown = createShutDown(() => ({
    saveTabs: () => areas.tabs.saveTabs(),
    stop: [options.turnLaunchesAway, ...allAreas().flatMap((area) => area.stop ?? [])],
    takeLastKeys: () => areas.tasks.takeLastKeys(),
    finish: [
      async () => {
        const last = allAreas().map((area) => area.finishWithRuntime?.());
        await Promise.race([Promise.allSettled(last), pause(LAST_WORK_LIMIT_MS)]);
        // The runtime may have something to settle with the hosted service until its end.
        await processes.runtime.stopServer().finally(processes.hostedAccess.stop);
      },
      () => processes.frontendServer.stopFrontendServer(),
      ...allAreas().flatMap((area) => area.finish ?? []),
    ],
  }));
  const quitting = () => shutDown.quitting;
  const pageAutomation = createPageAutomation({
    automation: shell.automation,
    port: settings.requestedDebuggingPort,
    isOwnPage: ({ partition }) => OWN_PARTITIONS.has(partition),
    mayLeave(view) {
      const tab = areas.tabs.forView(view);
      return !tab || tab.taskOwnerId !== null || areas.tabs.mayLeavePage(tab);
    },
    close: (view) => areas.tabs.closePageIn(view),
  });
  const processes = createProcesses({
    installation,
    settings,
    runtimeFolder,
    modelKey: options.modelKey,
    diagnostics,
    quitting,
    automationUrl: () => pageAutomation.url,
    directInstallationConfirmed: () => areas.installation.directInstallationConfirmed(),
  });
  shell.partitions.reserveServers({
    partitions: [UI_PARTITION, PASSWORD_MANAGER_VIEW.partition],
    // Not the runtime's: sign-ins at connected services end there.
    addresses: () => [processes.frontend.frontendUrl, processes.hostedAccess.localUrl, pageAutomation.url],
    // The link in the mail that verifies an address is opened in a tab.
    isPublic: ({ pathname }) => pathname.endsWith('/auth/v1/email/confirm'),
  });
  const bridge = createBridge({
    shell,
    surfaces: bridgeSurfaces(areas, processes),
    runtime: processes.runtime.link,
    runtimeAbsence: () => restart.absence,
  });
  const theme = createTheme({
    appearance: shell.appearance,
    storedMode: () => preferences.getUiPreference('themeMode'),
    ownPages: bridge.checks.trustedPages,
    windows: () => areas.windows.workspace.workspaceWindows,
    announce: (record) => bridge.events.pushToAll('orvan-theme:changed', record),
  });
  const credentials = createCredentials({
    runtimeFolder,
    secrets: shell.secrets,
    preferences,
    profile,
    serving: () => processes.runtime.serving,
    appVersion: installation.version,
    enrollmentDebug: readReleaseConfig(installation).enrollmentDebug === true,
  });
  const host: Host = Object.freeze({
    areas,
    installation,
    settings,
    runtimeFolder,
    shell,
    nativeClipboard: createNativeClipboard(shell.clipboard),
    bridge,
    processes,
    profile,
    preferences,
    credentials,
    theme,
    diagnostics,
    pageAutomation,
    shutDown,
    restart: (replace?: () => Program) => restartApplication(shell.application, options.modelKey, replace),
    quitting,
    showError,
  });

  const returnNotice = createReturnNotice((notice) => showNotice(notice, 'orvan-window:later-notice'));
  const restart = connectRuntime(host, allAreas(), { onBack: returnNotice.tell, tellPerson: showNotice });
  processes.frontend.onNavigationReady(
    createDamageNotices((notice) => showNotice(notice, 'orvan-window:lasting-notice')),
  );
  processes.frontend.onNavigationReady(returnNotice.tell);
  processes.runtime.onCrash(returnNotice.partEnded);
  shell.application.on('engine-lost', returnNotice.browserEnded);
  areas.windows.listen({ opened: ({ page }) => void page.on('crashed', returnNotice.pageEnded) });
  answerPreferenceChannels(bridge.settingIpc, preferences, crashReportUrl);
  bridge.settingIpc.answer('getTheme', theme.currentTheme, null);
  answerClipboardMethods(bridge.mainIpc, host.nativeClipboard);
  configureNativeNotificationIdentity({
    application: shell.application,
    platform: process.platform,
    appId: readReleaseConfig(installation).appId,
    isWindowsStore: settings.isWindowsStore,
  });
  for (const area of allAreas()) area.connect?.();

  /** False while no window's page can show it. */
  function showNotice(
    notice: string,
    channel: `orvan-window:${'' | 'later-' | 'lasting-'}notice` = 'orvan-window:notice',
  ): boolean {
    const window = areas.windows.workspace.current;
    if (!window || !processes.frontend.isNavigationReady(window)) return false;
    bridge.events.pushToWindow(window, channel, notice);
    return true;
  }

  async function showError(title: string, message: string): Promise<void> {
    hostLog.error(`${title}: ${message}`);
    // Without a display nobody could answer it.
    if (engine.options.headless) return;
    if (engine.info) await shell.dialogs.error(title, message);
    else await showErrorWithSpareEngine(engine.options, title, message);
  }

  return {
    host,
    startSteps: (moment) => allAreas().flatMap((area) => area.start?.[moment] ?? []),
    windowsAreBack: returnNotice.windowsAreBack,
  };
}

/** The windows and pages of the areas, as the bridge sees them. */
function bridgeSurfaces(areas: HostAreas, processes: Host['processes']): BridgeSurfaces {
  return Object.freeze<BridgeSurfaces>({
    get frontendUrl() {
      return processes.frontend.frontendUrl;
    },
    get frontendAbsence() {
      return processes.frontendServer.absence;
    },
    get currentWindow() {
      return areas.windows.workspace.current;
    },
    get workspaceWindows() {
      return areas.windows.workspace.workspaceWindows;
    },
    get voiceOverlay() {
      return areas.voice.overlayWindow;
    },
    get internalDocuments() {
      return areas.tabs.internalDocuments;
    },
    activateWorkspaceWindow: (window) => areas.windows.workspace.activateWorkspaceWindow(window),
  });
}
