import { join, posix } from 'node:path';
import { logFailure } from '#common/storage/storage-trouble.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { launchCommand } from '#shell/system/desktop-entry.ts';
import { APPLICATION_ICON_FILE } from '../../app/application-icon.ts';
import type { Host } from '../../area.ts';
import {
  createDefaultBrowserController,
  type DefaultBrowserController,
  type DefaultBrowserParts,
} from './default-browser.ts';
import { createLinuxDefaultBrowser } from './linux-default-browser.ts';
import { createMacDefaultBrowserRequest } from './mac-default-browser.ts';
import { createBrowserAllowanceRequest, createNativeBrowserRewards } from './rewards.ts';
import {
  isWindowsProtocolDefault,
  readWindowsRegistryValue,
  registerWindowsProtocol,
  windowsRegisteredApplicationScope,
} from './windows-default-browser.ts';

const REMINDER = 'defaultBrowserPromptState';
const DAY_MS = 24 * 60 * 60_000;

/** Whether web links open in the application, having the system change that, and the credits which it earns. */
export function createDefaultBrowser(host: Host) {
  const { areas, bridge, preferences, processes } = host;
  const linux =
    process.platform === 'linux'
      ? createLinuxDefaultBrowser({
          applicationName: host.settings.orvanProductName,
          iconFile: APPLICATION_ICON_FILE,
        })
      : undefined;
  const native = createForThisSystem(host, linux);
  // Credits are of use only with the hosted service's language model.
  const hasCredits = () => processes.hostedAccess.languageModel === 'service';
  const askForAllowance = createBrowserAllowanceRequest(bridge.posts);
  const rewards = createNativeBrowserRewards({
    native,
    request: async (report) => (hasCredits() ? askForAllowance(report) : { status: 200, body: { ok: true } }),
    publish: (snapshot) => bridge.events.pushToAll('orvan-default-browser:rewards', snapshot),
    readNotices: () => preferences.getUiPreference('defaultBrowserRewardNotices'),
    writeNotices: (notices) => preferences.writeUiPreference('defaultBrowserRewardNotices', notices),
    readReminder: () => (hasCredits() ? preferences.getUiPreference(REMINDER) : 'never'),
  });
  /** Whether the application has opened. Nobody waits for the offer before that. */
  let isOpen = false;

  /**
   * Puts the offer off until tomorrow. A newcomer has better things to do than to change the system's
   * settings.
   */
  function remindTomorrow(): void {
    preferences.writeUiPreference(REMINDER, JSON.stringify({ snoozedUntil: Date.now() + DAY_MS }));
  }

  function connect(): void {
    const { mainIpc } = bridge;
    mainIpc.handle('orvan-default-browser:rewards-get', (_caller, options) =>
      rewards.refresh(options?.force === true),
    );
    mainIpc.handle('orvan-default-browser:rewards-activate', rewards.makeDefault);
    mainIpc.handle('orvan-default-browser:rewards-consume-notice', (_caller, notice) =>
      rewards.consumeNotice(notice),
    );
    mainIpc.handle('orvan-default-browser:status', native.status);
    mainIpc.handle('orvan-default-browser:make', async () => (await rewards.makeDefault()).native);
    areas.windows.listen({ focused: () => isOpen && void rewards.refresh() });
  }

  return {
    connect,
    status: native.status,
    start(): void {
      isOpen = true;
      if (preferences.getUiPreference(REMINDER) === null) remindTomorrow();
      // The desktop's own tool may take seconds, for which nothing else waits.
      const renewed = linux?.renewDefault().catch(logFailure) ?? Promise.resolve();
      void renewed.then(() => rewards.refresh(true));
    },
    /** Follows every start of the runtime. */
    profileActivated({ changed }: { readonly changed: boolean }): void {
      if (changed) rewards.invalidate();
      if (isOpen) void rewards.refresh(true);
    },
    stop: rewards.dispose,
  };
}

function createForThisSystem(
  { installation, settings, shell }: Host,
  linux: DefaultBrowserParts['linux'],
): DefaultBrowserController {
  const { platform, execPath } = process;
  const { orvanProductName: applicationName } = settings;
  // The program lies in `Contents/MacOS` of the application's folder.
  const applicationPath = posix.resolve(execPath, '../../..');
  return createDefaultBrowserController({
    platform,
    packaged: installation.packaged,
    brandName: BRAND_NAME,
    applicationName,
    openSystemSettings: async (address) => (await shell.system.openUrl(address)).ok,
    isMacProtocolDefault: async (protocol) =>
      (await shell.system.applicationNameFor(protocol)) === posix.basename(applicationPath, '.app'),
    requestMacDefault: createMacDefaultBrowserRequest({
      helperPath: join(installation.resourcesFolder, 'native/orvan-default-browser'),
      applicationPath,
    }),
    isWindowsProtocolDefault: (protocol) =>
      isWindowsProtocolDefault({
        protocol,
        readRegistryValue: readWindowsRegistryValue,
        executablePath: execPath,
      }),
    registerWindowsProtocol: (protocol) => registerWindowsProtocol(protocol, launchCommand()),
    getWindowsRegistrationScope: (name) => windowsRegisteredApplicationScope(name, readWindowsRegistryValue),
    linux,
  });
}
