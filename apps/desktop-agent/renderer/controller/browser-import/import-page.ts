// What the buttons of the "Import browser data" page do.
import { errorMessage } from '#shared/coded-error.ts';
import { createEpoch } from '#shared/epoch.ts';
import type { ImportSelection } from '../../contracts/browser-import/import-panel.ts';
import type { ImportOutcome, PasswordsImported } from '../../contracts/browser-import/operations.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

interface StatusOptions {
  readonly finishFolderChoice?: boolean;
}

export function startImportPage(page: PageParts): void {
  const panel = feature('chromeImportPanel');
  const { browserImport, importedDisplay } = page;
  /** The channel on which the setup in the windows hears what comes of the passwords here. */
  const imported = new BroadcastChannel('orvanta-password-import');
  page.lifetime.add(() => imported.close());
  /**
   * Tells the newest status from earlier ones. One that was asked for before an import began must not take
   * the import's card away.
   */
  const status = createEpoch();
  let isStatusLoaded = false;
  let isNamed = false;
  let isImporting = false;
  /** The last import, to which passwords that come later are added. */
  let last:
    | (Pick<ImportSelection, 'browserId' | 'profileId'> & { readonly result: ImportOutcome })
    | undefined;

  async function showStatus(isLatest: () => boolean, options?: StatusOptions): Promise<void> {
    const [found, passwords] = await Promise.all([
      window.OrvanApi.json('/api/browser-import/status'),
      window.orvanBrowser?.getPasswordManagerStatus?.().catch(() => null),
    ]);
    if (!isLatest()) return;
    isStatusLoaded = true;
    if (found.available) {
      importedDisplay.updateChromeProfileIdentity(found.activeProfile);
      await feature('bookmarks').refreshBookmarks(found.summary?.topDomains ?? []);
      if (!isLatest()) return;
    }
    const { browserPasswordImports, directChromeImportAvailable, safariPasswordImportAvailable } =
      passwords ?? {};
    panel.showStatus(
      {
        ...found,
        browserPasswordImports,
        passwordImportAvailable: directChromeImportAvailable === true,
        safariPasswordImportAvailable: safariPasswordImportAvailable === true,
      },
      options,
    );
  }

  /** Shows the person's name in the menu, as beside every page of Preferences. */
  async function showName(): Promise<void> {
    if (isNamed) return;
    isNamed = true;
    const found = await window.OrvanApi.json('/api/browser-import/status').catch(() => null);
    if (found?.available) importedDisplay.updateChromeProfileIdentity(found.activeProfile);
  }

  async function loadPanelStatus(options?: StatusOptions): Promise<void> {
    if (isImporting) return;
    const isLatest = status.begin();
    await showStatus(isLatest, options).catch((error) => {
      if (isLatest()) panel.showError(errorMessage(error) || 'Browser import is unavailable.');
    });
  }

  /** Does an import, one at a time, of whichever kind. Gives whether it went well. */
  async function alone(work: () => Promise<void>, fail: (error: unknown) => void): Promise<boolean> {
    isImporting = true;
    status.begin();
    try {
      await work();
      return true;
    } catch (error) {
      fail(error);
      return false;
    } finally {
      isImporting = false;
    }
  }

  function tellPasswordResult({ browserId, profileId }: ImportSelection, result: ImportOutcome): void {
    const { passwordMessage, passwordImportCanceled, passwordImportIncomplete } = result;
    const passwords = { passwordMessage, passwordImportCanceled, passwordImportIncomplete };
    imported.postMessage({ browserId, profileId, result: passwords } satisfies PasswordsImported);
  }

  async function runImport(): Promise<void> {
    if (isImporting) return;
    const selection = panel.getSelection();
    const isDone = await alone(
      async () => {
        panel.showImporting();
        const result = await browserImport.runProfileImport(selection.profileId, selection);
        last = { ...selection, result };
        panel.showResult(result);
        if (selection.includePasswords) tellPasswordResult(selection, result);
      },
      (error) => {
        const { reason } = error as { reason?: string };
        panel.showError(errorMessage(error) || 'Import failed.', reason);
      },
    );
    // Marks the profile as imported. The result stays, whatever comes of that.
    if (isDone) await showStatus(status.begin()).catch(() => {});
  }

  async function retryPasswords(): Promise<void> {
    const selection = panel.getSelection();
    const { browserId, profileId, passwordImportMode } = selection;
    if (isImporting || !browserId || !profileId || !passwordImportMode) return;
    const isSame = last?.browserId === browserId && last.profileId === profileId;
    const before = isSame && last ? last.result : { imported: {} };
    await alone(
      async () => {
        panel.showImporting({ passwordsOnly: true });
        const passwords = await browserImport.runPasswordImport(profileId, selection);
        const result = { ...before, ...passwords };
        last = { browserId, profileId, result };
        panel.showResult(result);
        tellPasswordResult(selection, result);
      },
      () => panel.showError('Password import could not be completed. Try again.'),
    );
  }

  async function chooseFolder(): Promise<void> {
    panel.showChoosingFolder();
    try {
      const choice = await window.orvanBrowser?.chooseSafariImportFolder?.();
      if (choice?.ok) return await loadPanelStatus({ finishFolderChoice: true });
      const message = choice?.canceled
        ? 'No folder was selected. Choose the Safari folder when you’re ready.'
        : choice?.message || 'Safari folder selection is unavailable. Try again in the desktop app.';
      panel.showError(message, choice?.reason ?? 'native_unavailable');
    } catch {
      const message = 'Safari folder selection could not be completed. Try again.';
      panel.showError(message, 'safari_folder_required');
    }
  }

  panel.setHandlers({
    run: runImport,
    recheck: () => loadPanelStatus(),
    chooseFolder,
    retryPasswords,
    viewBookmarks: () => feature('bookmarks').toggle(),
  });
  page.documents.onRoute(({ route }) => {
    if (route !== 'import') return void showName();
    // The document is revealed meanwhile, with the last card.
    if (!isStatusLoaded) panel.showLoading();
    void loadPanelStatus();
  });
}
