// The host's start-up and shut-down order, and nothing else.
import { join, relative } from 'node:path';

import { localProfileId } from '#common/local-profile.ts';
import { createShell } from '#shell/shell.ts';
import { createDamageNotices } from './app/damage-notices.ts';
import { createHostDiagnostics } from './app/diagnostics.ts';
import { createEngineRecovery } from './app/engine-recovery.ts';
import { followApplication } from './app/follow-application.ts';
import { hostLog } from './app/host-log.ts';
import { createPageAutomation } from './app/page-automation.ts';
import { createProfilePreferences } from './app/preferences/profile-preferences.ts';
import { answerPreferenceChannels, createUiPreferences } from './app/preferences/ui-preferences.ts';
import { readReleaseConfig } from './app/release-config.ts';
import { createShutDown } from './app/shut-down.ts';
import { showErrorWithSpareEngine } from './app/spare-engine-dialog.ts';
import { startDesktopApplication } from './app/start.ts';
import { createTheme } from './app/theme.ts';
import { engine, installation, instance, logFile, quitSignals, settings } from './begin.ts';
import { createBridge } from './bridge/bridge.ts';
import { answerClipboardMethods } from './operations/clipboard-operations.ts';
import { connectRuntime } from './processes/connect-runtime.ts';
import { prepareDesktopRuntime } from './processes/prepare-desktop-runtime.ts';
import { createProcesses } from './processes/processes.ts';
import { createCredentials } from './profile/credentials/credentials.ts';
import { createLocalProfile } from './profile/local-profile.ts';
import { createProfileActivation } from './profile/profile-requests.ts';
import { bridgeSurfaces } from './windows/bridge-surfaces.ts';
import { createShellWindows, UI_PARTITION } from './windows/shell-windows.ts';
import { createWorkspaceWindows } from './windows/workspace-windows.ts';

const runtimeFolder = join(settings.userDataFolder, 'runtime');
export const shell = createShell(engine);

const workspace = createWorkspaceWindows(() => undefined);
const profilePreferences = createProfilePreferences();
const profile = createLocalProfile(runtimeFolder, [
  profilePreferences,
  // Whether reports may be sent is the profile's choice.
  { enter: () => diagnostics.reports.configure() },
]);
const preferences = createUiPreferences(() => profilePreferences.active, {
  announce: (change) => bridge.events.pushToAll('orvan-ui-preferences:changed', change),
  themeModeChanged: () => theme.applyStoredTheme(),
  diagnosticsChanged: () => diagnostics.reports.configure(),
});
const diagnostics = createHostDiagnostics({
  installation,
  settings,
  enabled: () => preferences.isEnabled('diagnosticsEnabled'),
});
const shutDown = createShutDown({
  saveTabs: () => {},
  stop: [instance.turnAway],
  finish: [
    // The runtime may have something to settle with the hosted service until its end.
    () => processes.runtime.stopServer().finally(processes.hostedAccess.stop),
    () => processes.frontendServer.stopFrontendServer(),
  ],
});
const quitting = () => shutDown.quitting;
const pageAutomation = createPageAutomation({
  automation: shell.automation,
  port: settings.requestedDebuggingPort,
  isOwnPage: (view) => view.partition === UI_PARTITION,
});
export const processes = createProcesses({
  installation,
  settings,
  runtimeFolder,
  diagnostics,
  quitting,
  automationUrl: () => pageAutomation.url,
  directInstallationConfirmed: () => false,
});
const bridge = createBridge({
  shell,
  surfaces: bridgeSurfaces(workspace, () => processes.frontend.frontendUrl),
  runtime: processes.runtime.link,
});
const theme = createTheme({
  appearance: shell.appearance,
  storedMode: () => preferences.getUiPreference('themeMode'),
  ownPages: bridge.checks.trustedPages,
  windows: () => workspace.registry.windows,
  announce: (record) => bridge.events.pushToAll('orvan-theme:changed', record),
});
const windows = createShellWindows({
  windows: shell.windows,
  workArea: () => shell.screens.primary.workArea,
  workspace,
  title: settings.orvanProductName,
  theme,
  pageScripts: () => [bridge.pageScript()],
  fill: processes.frontend.loadFrontend,
  pagesClosed: () => {},
  showError,
  quitting,
  inBackground: settings.inBackground,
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
connectRuntime({
  system: shell.system,
  partitions: shell.partitions,
  processes,
  bridge,
  showError,
  diagnostics,
  workspaceWindows: () => workspace.registry.windows,
  currentWindow: () => workspace.current,
  activeBrowserPartition: profile.activeBrowserPartition,
  accountUrl: () => readReleaseConfig(installation).accountUrl,
  activateProfile: createProfileActivation(profile, [theme.applyStoredTheme, credentials.profileActivated]),
  answerCredentialRequest: credentials.answerCredentialRequest,
  quitting,
});

const recoverEngine = createEngineRecovery({
  startEngine: shell.application.start,
  openWindow: windows.ensureOrvanWindow,
  quitting,
  giveUp,
});

processes.frontend.onNavigationReady(createDamageNotices(showNotice));
answerPreferenceChannels(bridge.settingIpc, preferences);
bridge.settingIpc.answer('getTheme', theme.currentTheme, null);
answerClipboardMethods(bridge.mainIpc, shell.clipboard);

followApplication({
  application: shell.application,
  quitSignals,
  shutDown: shutDown.shutDownDesktopApplication,
  // A start that loses its engine fails by itself.
  engineLost: () => started.then(recoverEngine),
  reload: settings.isSourceDesktop ? windows.reloadShellWindows : undefined,
});

const engineStarted = shell.application.start();
// The step that opens the window tells of a failure.
engineStarted.catch(() => {});

export const started = startDesktopApplication({
  steps: [
    { run: () => profile.activateLocalProfile(localProfileId(`bootstrap:${settings.userDataFolder}`)) },
    { run: pageAutomation.open, warning: 'Page automation is unavailable; the agent cannot act on pages.' },
    {
      run: async () => {
        const { window } = await prepareDesktopRuntime({
          createWindow: openFirstWindow,
          startRuntime: processes.runtime.startLocalServer,
          startFrontend: processes.frontend.startFrontendServer,
          loadFrontend: processes.frontend.loadFrontend,
          waitUntilReady: processes.runtime.waitUntilReady,
        });
        await processes.frontend.loadFrontend(window);
      },
    },
    { run: announceStart },
  ],
  quitting,
  report: (error) =>
    diagnostics.captureStartupFailure(error, 'application', {
      startupStage: processes.runtime.localRuntimeStartupStage,
    }),
  flushReports: diagnostics.reports.flush,
  giveUp,
});
// Whoever is impatient and launches again gets the window that is on its way.
instance.onLaunch(() => void started.then(windows.reopenOrvanWindow));

function announceStart(): void {
  const details = logFile ? ` What it does is logged in ${relative(process.cwd(), logFile)}.` : '';
  hostLog.info(`${settings.orvanProductName} is open.${details}`);
}

/** In the right colours from its first frame. */
async function openFirstWindow() {
  await engineStarted;
  await theme.applyStoredTheme();
  return windows.createWindow();
}

/** False while no window's page can show it. */
function showNotice(notice: string): boolean {
  const window = workspace.current;
  if (!window || !processes.frontend.isNavigationReady(window)) return false;
  bridge.events.pushToWindow(window, 'orvan-window:notice', notice);
  return true;
}

async function giveUp(title: string, message: string): Promise<void> {
  await showError(title, message);
  process.exitCode = 1;
  await shell.application.quit();
}

async function showError(title: string, message: string): Promise<void> {
  hostLog.error(`${title}: ${message}`);
  // Without a display nobody could answer it.
  if (engine.options.headless) return;
  if (engine.info) await shell.dialogs.error(title, message);
  else await showErrorWithSpareEngine(engine.options, title, message);
}
