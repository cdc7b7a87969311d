// What comes before the host itself: one instance, and its browser engine on the way. The engine takes longest to
// start, so whoever opens the application loads this first and the rest of the host meanwhile.
import { storageTrouble } from '#common/storage/storage-trouble.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { createEngine } from '#shell/engine/engine.ts';
import { lastEngineVersion } from '#shell/engine/launch.ts';
import { takeInstanceLock } from '#shell/system/instance-lock.ts';
import type { ShellOptions } from '#shell/types/index.ts';
import { applicationIcon } from './app/application-icon.ts';
import { copyConsoleTo, sourceDesktopLogFile } from './app/console-copy.ts';
import { runsWithoutDisplay } from './app/display.ts';
import { configureNativeBrowserFeatures } from './app/engine-switches.ts';
import { hostLog } from './app/host-log.ts';
import { settleHostSettings } from './app/host-settings.ts';
import { readInstallation } from './app/installation.ts';
import { currentLaunch } from './app/launch.ts';
import { replaceOlderRunningMacOSInstance, runningBuild } from './app/newer-install.ts';
import { createQuitSignals } from './app/quit-signals.ts';
import { readReleaseConfig } from './app/release-config.ts';
import { showErrorWithSpareEngine } from './app/spare-engine-dialog.ts';
import { installStdioGuards } from './app/stdio-guards.ts';
import { TYPEFACE_FILE } from './app/typeface.ts';

installStdioGuards();
if (process.argv.includes('--help')) {
  console.log('Usage: orvanta [web address, or HTML or PDF file]...');
  process.exit();
}
export const modelKey = takeModelKey(process.env);

export const installation = readInstallation();
export const logFile = sourceDesktopLogFile(installation);
if (logFile) copyConsoleTo(logFile);
// Whoever starts from a menu has the output in the journal of the session, where nobody looks for what was said.
else if (installation.packaged) console.debug = () => {};

export const settings = settleHostSettings(installation, readReleaseConfig(installation));
const shellOptions: ShellOptions = Object.freeze({
  name: settings.orvanProductName,
  folder: settings.userDataFolder,
  icon: applicationIcon(),
  typeface: TYPEFACE_FILE,
  headless: runsWithoutDisplay(),
});
export const instance = await onlyInstance();
const { ORVAN_HEADLESS }: EnvironmentVariables = process.env;
// A launch that only hands over its addresses knows nothing of the window that shows them.
if (shellOptions.headless && ORVAN_HEADLESS !== '1')
  hostLog.info('There is no display here, so the window cannot be seen.');

export const engine = createEngine(shellOptions);
configureNativeBrowserFeatures(engine.commandLine, lastEngineVersion(shellOptions.folder));
// Ends the application on a signal. Until the host is there to end in order, the engine is all there is to
// end.
export const quitSignals = createQuitSignals(() => {
  instance.turnAway();
  void engine.close().finally(() => process.exit());
});
await engine.launch();

async function onlyInstance() {
  const launch = currentLaunch(installation);
  const lock = await takeInstanceLock({ folder: settings.userDataFolder, launch }).catch(
    async (error: unknown) => {
      const title = `${BRAND_NAME} could not start`;
      const reason = storageTrouble(error) ?? errorMessage(error);
      hostLog.error(`${title}: ${reason}`);
      if (!shellOptions.headless) await showErrorWithSpareEngine(shellOptions, title, reason);
      process.exit(1);
    },
  );
  if (lock) return lock;
  if (!(await replaceOlderRunningMacOSInstance(runningBuild(installation)))) {
    const { orvanProductName: name } = settings;
    hostLog.info(`${name} runs already${shellOptions.headless ? '' : ' and shows its window'}.`);
    const { ORVAN_MODEL_URL: modelUrl }: EnvironmentVariables = process.env;
    if (modelUrl)
      hostLog.info(`If you gave another language model now, it counts from the next start of ${name}.`);
  }
  process.exit();
}

/** Takes the language model's key out of the environment, before the first child is started: none inherits it. */
function takeModelKey(env: EnvironmentVariables): string | undefined {
  const { ORVAN_MODEL_KEY: key } = env;
  delete env.ORVAN_MODEL_KEY;
  return key;
}
