import { join } from 'node:path';

import { BRAND_NAME } from '#shared/brand-config.ts';
import type { AppInfo } from '#shared/settings/contract.ts';
import { startCommand } from '../app/installation.ts';
import { readReleaseConfig } from '../app/release-config.ts';
import type { Host, HostArea } from '../area.ts';
import { deleteLocalData } from './delete-local-data.ts';
import { exportDiagnostics } from './export-diagnostics.ts';
import { createUserReportWindow } from './feedback-window.ts';
import { inviteMail, supportMail } from './mails.ts';

export function create(host: Host): HostArea {
  const { areas, shell, installation, settings } = host;
  const { mainIpc, events } = host.bridge;
  const openUserReport = createUserReportWindow(shell);
  const currentWindow = () => areas.windows.workspace.current;

  /** Opens the form of the feedback service. A build without one has the application's own, on the help page. */
  async function sendFeedback(): Promise<boolean> {
    const { feedbackUrl } = readReleaseConfig(installation);
    if (feedbackUrl) return Boolean(await openUserReport(feedbackUrl));
    const window = currentWindow();
    const help = { url: 'orvanta://preferences/help', title: 'Help & support' };
    if (window) events.pushToWindow(window, 'orvan-browser:open-internal-document', help);
    return window !== undefined;
  }

  async function captureWindow() {
    const window = currentWindow();
    if (!window) return { ok: false, error: `The ${BRAND_NAME} window is unavailable.` };
    const picture = await window.page.capture({ format: 'jpeg', quality: 82 }).catch(() => null);
    if (!picture?.bytes.length) return { ok: false, error: `${BRAND_NAME} could not capture this window.` };
    return { ok: true, dataUrl: `data:image/jpeg;base64,${Buffer.from(picture.bytes).toString('base64')}` };
  }

  function connect(): void {
    areas.windows.offerCommands({ sendFeedback });
    mainIpc.handle('orvan-feedback:open', async () => ({ ok: await sendFeedback() }));
    mainIpc.handle('orvan-app:capture-feedback-screenshot', captureWindow);
    mainIpc.handle('orvan-app:info', () => appInfo(host));
    mainIpc.handle('orvan-credentials:restart', async () => {
      const { secureStorageRecoveryAction } = host.credentials.secureStorage.setup.status();
      const isOffered = secureStorageRecoveryAction === 'restart';
      return { ok: isOffered && (await areas.windows.mayQuit()) && (await host.restart()) };
    });
    mainIpc.handle('orvan-app:delete-local-data', async () => ({ ok: await deleteLocalData(host) }));
    mainIpc.handle('orvan-app:contact-support', async (_caller, subject) => {
      const { ok } = await shell.system.openUrl(supportMail(subject));
      return { ok };
    });
    mainIpc.handle('orvan-app:open-invite-email', async (_caller, email, referralUrl) => {
      const mail = inviteMail(email, referralUrl);
      if (!mail) return { ok: false, error: 'Enter a valid email address.' };
      const opened = await shell.system.openUrl(mail);
      return opened.ok ? opened : { ok: false, error: opened.message };
    });
    mainIpc.handle('orvan-app:export-diagnostics', () =>
      exportDiagnostics({
        dialogs: shell.dialogs,
        window: currentWindow(),
        productName: settings.orvanProductName,
        info: appInfo(host),
        release: readReleaseConfig(installation),
        runtime: {
          localServerReady: Boolean(host.processes.runtime.appUrl),
          openBrowserPageCount: areas.tabs.all().length,
        },
        profileData: join(host.profile.activeProfileRoot(), 'data'),
        runtimeData: join(host.runtimeFolder, 'data'),
      }),
    );
  }

  return { connect };
}

function appInfo({ installation, settings, areas, processes }: Host): AppInfo {
  const release = readReleaseConfig(installation);
  const { version, packaged, store } = installation;
  return {
    version,
    environment: settings.orvanEnvironment,
    releaseChannel: release.releaseChannel || (packaged ? 'public_beta' : 'development'),
    distribution: store ? STORES[store] : 'direct',
    packaged,
    startCommand: startCommand(installation),
    workflowRecordingEnabled: true,
    updater: areas.installation.updaterState(),
    usesOwnService: Boolean(processes.hostedAccess.localUrl),
    languageModel: processes.hostedAccess.languageModel,
    canTranscribe: processes.hostedAccess.canTranscribe,
    privacyUrl: release.privacyUrl ?? '',
    supportUrl: release.supportUrl ?? '',
    securityUrl: release.securityUrl ?? '',
    accountUrl: release.accountUrl ?? '',
  };
}

const STORES = { mac: 'mac_app_store', windows: 'windows_store' } as const;
