// Puts the Password Manager's page and the imports together, and answers what other pages ask of them.
import { join } from 'node:path';

import { membersOf, textOf } from '#shared/checks.ts';
import { preferencesDestination, preferencesDocument } from '#shared/tabs/internal-documents.ts';
import type { PageView, ShellWindow } from '#shell/types/index.ts';
import type { Host } from '../area.ts';
import { createDocumentBoundImport } from '../bridge/document-bound-import.ts';
import { frontendSurfaceUrl } from '../bridge/frontend-origin.ts';
import { detectChromeProfiles, detectPasswordImportProfiles } from '../browser-import/contract.ts';
import { PASSWORD_MANAGER_UNAVAILABLE } from './availability.ts';
import type { Passwords } from './contract.ts';
import { createBrowserPasswordImporter } from './import/browser-import.ts';
import { createPasswordCsvImporter } from './import/csv-import.ts';
import { createPasswordImportDialog } from './import/import-consent.ts';
import { createProfilePasswordVault } from './vault/open-vault.ts';
import {
  createPasswordVaultPage,
  PASSWORD_MANAGER_PATH,
  type PasswordVaultPage,
} from './vault/vault-page.ts';
import type { ServiceAction } from './vault/vault-service.ts';

export function connectPasswordManager(
  host: Host,
  passwords: Passwords,
  wantStorage: () => void,
  hasFileProtectionOnly: () => Promise<boolean>,
): PasswordVaultPage | undefined {
  const { areas, bridge, credentials, installation, nativeClipboard, preferences, processes, shell } = host;
  const { release, records, passwordStorageAvailable, authorizeWebsitePassword: authorize } = passwords;
  const isMac = process.platform === 'darwin';
  const activeProfile = () => host.profile.activeLocalProfileId;
  const enableStorage = () => void credentials.secureStorage.setup.enable();

  const importCsv = createPasswordCsvImporter({
    available: () => release.enabled,
    storageAvailable: passwordStorageAvailable,
    hasFileProtectionOnly,
    enableStorage,
    currentProfile: activeProfile,
    authorize,
    dialogs: shell.dialogs,
    records,
  });
  const importFromBrowser = createBrowserPasswordImporter({
    available: () => release.enabled && isMac,
    helperPath: join(
      installation.resourcesFolder,
      installation.packaged ? '' : '.orvan-data',
      'native',
      'Orvanta Password Import',
    ),
    detectProfiles: detectPasswordImportProfiles,
    currentProfile: activeProfile,
    confirm: createPasswordImportDialog(shell.windows),
    enableStorage,
    records,
  });
  const openVault = createProfilePasswordVault({
    records,
    authorize,
    dialogs: shell.dialogs,
    activeProfile,
    passwordStorageAvailable,
    copy: nativeClipboard.copySecret,
    setAutofill: passwords.setWebsitePasswordPreference,
    importCsv,
    importChrome: (profileId, current, window) => importFromBrowser('chrome', profileId, current, window),
    settings: async () => ({
      autofillEnabled: preferences.isEnabled('passwordAutofillEnabled'),
      directChromeImportAvailable: release.enabled && isMac,
      csvImportAvailable: release.enabled,
      fileProtectionOnly: await hasFileProtectionOnly(),
      profiles: (await detectChromeProfiles()).map(({ id, name, displayName, email }) => ({
        id,
        name,
        displayName,
        email,
      })),
    }),
  });

  const ownCsvImport = createDocumentBoundImport(() => release.enabled, importCsv);
  const ownBrowserImport = createDocumentBoundImport(
    () => release.enabled && isMac,
    (ownsPage, window, profileId: string, browserId: string) =>
      importFromBrowser(browserId, profileId, ownsPage, window),
  );
  const { mainIpc } = bridge;
  mainIpc.handleForCaller('orvan-passwords:import-csv', (caller) => ownCsvImport(caller));
  mainIpc.handleForCaller('orvan-passwords:import-chrome', (caller, profileId, _context, browserId) =>
    ownBrowserImport(caller, textOf(profileId), textOf(browserId) || 'chrome'),
  );
  mainIpc.handleForCaller('orvan-passwords:import-safari', async (caller) =>
    isMac ? ownCsvImport(caller) : PASSWORD_MANAGER_UNAVAILABLE,
  );

  /** Carries out a single action that a page of the UI asks for. */
  async function runAction(action: ServiceAction, input: object) {
    const profileId = activeProfile();
    if (!release.enabled || !profileId) return PASSWORD_MANAGER_UNAVAILABLE;
    return openVault(profileId, () => true, areas.windows.workspace.current)(action, input);
  }
  mainIpc.handle('orvan-passwords:delete', (_caller, { origin, username }) =>
    runAction('delete', { origin, username }),
  );
  mainIpc.handle('orvan-passwords:update', async (_caller, account) =>
    typeof membersOf(account).previousUsername === 'string' ? runAction('save', account) : { ok: false },
  );
  mainIpc.handle('orvan-passwords:reset-exceptions', () => runAction('reset-exceptions', {}));
  if (!release.enabled) return undefined;

  /** The window of a page that is before the person: selected, and in a window that they can see. */
  function hostWindow(page: PageView): ShellWindow | undefined {
    const tab = areas.tabs.forView(page);
    const window = tab && areas.tabs.windowOf(tab);
    if (!window || areas.tabs.selectedIn(window) !== tab || page.window !== window) return undefined;
    const { closed, visible, minimized } = window.state;
    return !closed && visible && !minimized && page.state.visible ? window : undefined;
  }

  return createPasswordVaultPage({
    ipc: bridge.authorizedIpc,
    openVault,
    wantStorage,
    pageUrl: () => frontendSurfaceUrl(processes.frontend.frontendUrl, PASSWORD_MANAGER_PATH),
    hostWindow,
    openPreferences(window, destination) {
      const { displayUrl: url } = preferencesDocument(
        destination === 'account'
          ? preferencesDestination('preferences', 'account')
          : preferencesDestination(destination),
      );
      bridge.events.pushToWindow(window, 'orvan-browser:open-internal-document', {
        url,
        title: 'Preferences',
      });
    },
  });
}
