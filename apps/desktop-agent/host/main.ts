// The order in which the host starts, and nothing else.
import { relative } from 'node:path';

import { localProfileId } from '#common/local-profile.ts';
import { sweepTemporaryFiles } from '#common/storage/atomic-write.ts';
import { logFailure } from '#common/storage/storage-trouble.ts';
import { keepYoungSpace } from '#common/young-space.ts';
import { ENGINE_FOLDER } from '#shell/engine/launch.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import { createEngineRecovery } from './app/engine-recovery.ts';
import { followApplication } from './app/follow-application.ts';
import { hostLog } from './app/host-log.ts';
import { commandLine } from './app/launch.ts';
import { missingProtections } from './app/missing-protections.ts';
import { askWithSpareEngine } from './app/spare-engine-dialog.ts';
import { startDesktopApplication } from './app/start.ts';
import { engine, installation, instance, logFile, modelKey, quitSignals, settings } from './begin.ts';
import { createHost } from './create-host.ts';

// Every window would end with the host, over work that nobody was waiting for.
process.on('unhandledRejection', (error) => logFailure(error));

export const { host, startSteps, windowsAreBack } = createHost({
  installation,
  settings,
  engine,
  modelKey,
  turnLaunchesAway: instance.turnAway,
});
export const { shell, processes } = host;
const { profile, diagnostics, quitting } = host;
const { windows } = host.areas;

const recoverEngine = createEngineRecovery({
  startEngine: shell.application.start,
  openWindow: () => windows.bringWindowsBack().then(windowsAreBack),
  quitting,
  askToRetry,
  giveUp: quitAfterFailure,
});

followApplication({
  application: shell.application,
  quitSignals,
  shutDown: host.shutDown.shutDownDesktopApplication,
  // Recovers from the loss of the engine, once the start has ended: one that loses its engine fails by
  // itself.
  engineLost: () => started.then(recoverEngine),
  reload: settings.isSourceDesktop ? windows.reloadShellWindows : undefined,
});

const engineStarted = shell.application.start();
// The step that opens the window tells of a failure.
engineStarted.catch(() => {});

let firstPage: Promise<void>;

export const started = startDesktopApplication({
  steps: [
    { run: () => profile.activateLocalProfile(localProfileId(`bootstrap:${settings.userDataFolder}`)) },
    {
      run: host.pageAutomation.open,
      warning: 'Page automation is unavailable; the agent cannot act on pages.',
    },
    ...startSteps('beforeWindow'),
    { run: showFirstPage },
    { run: startRuntime },
    ...startSteps('beforePage'),
    { run: openFirstPage },
    { run: warnOfMissingProtections, warning: 'How secrets are protected could not be found out.' },
    { run: announceStart },
    ...startSteps('afterPage'),
    { run: processes.hostedAccess.loadAnswers, warning: 'The language model cannot be asked.' },
    { run: keepYoungSpace },
    { run: () => sweepTemporaryFiles(settings.userDataFolder, { except: ENGINE_FOLDER }) },
  ],
  quitting,
  report: (error) =>
    diagnostics.captureStartupFailure(error, 'application', {
      startupStage: processes.runtime.localRuntimeStartupStage,
    }),
  flushReports: diagnostics.reports.flush,
  giveUp,
});
windows.followLaunches({ commandLine: commandLine(), instance, started });

/**
 * Opens the first page. It shows itself, and waits for the runtime and for whatever the host has to do before it opens.
 */
async function showFirstPage(): Promise<void> {
  const { frontend, hostedAccess } = processes;
  // The runtime needs it, and the host has time for it while the engine starts.
  void hostedAccess.broker();
  const [window] = await Promise.all([openFirstWindow(), frontend.startFrontendServer()]);
  firstPage = frontend.loadFrontend(window);
  // The step that opens the page tells of a failure.
  firstPage.catch(() => {});
}

/** Starts the runtime, once the window is there: side by side, each would take from the other's time. */
async function startRuntime(): Promise<void> {
  await processes.runtime.startLocalServer();
  await processes.runtime.waitUntilReady();
}

async function openFirstPage(): Promise<void> {
  processes.frontend.letPagesOpen();
  await firstPage;
}

/** Opens the first window, in the right colours from its first frame. */
async function openFirstWindow(): Promise<ShellWindow> {
  await engineStarted;
  host.theme.applyStoredTheme();
  return windows.createWindow();
}

async function warnOfMissingProtections(): Promise<void> {
  const sandboxed = engine.info?.sandboxed ?? true;
  for (const line of missingProtections({ sandboxed, secrets: await shell.secrets.backend() }))
    hostLog.warn(line);
}

function announceStart(): void {
  const details = logFile ? ` What it does is logged in ${relative(process.cwd(), logFile)}.` : '';
  hostLog.info(`${settings.orvanProductName} is open.${details}`);
}

/** Asks with another engine, because ours is gone. */
async function askToRetry(title: string, message: string): Promise<boolean> {
  hostLog.error(`${title}: ${message}`);
  // Without a display nobody could answer it.
  if (engine.options.headless) return false;
  const answer = await askWithSpareEngine(engine.options, (dialogs) =>
    dialogs.message({ kind: 'error', message: title, detail: message, buttons: ['Try again', 'Quit'] }),
  );
  return answer?.button === 0;
}

async function giveUp(title: string, message: string): Promise<void> {
  await host.showError(title, message);
  await quitAfterFailure();
}

async function quitAfterFailure(): Promise<void> {
  process.exitCode = 1;
  await shell.application.quit();
}
