import type { BrowserImportStatus } from '#shared/browser-import/contract.ts';
import type { ImportOutcome, PasswordMode } from './operations.ts';

export type ImportAction = 'run' | 'recheck' | 'chooseFolder' | 'retryPasswords' | 'viewBookmarks';

/** The status as the runtime gives it, with what the host says of passwords. */
export type ImportPanelStatus = Partial<BrowserImportStatus> & {
  readonly browserPasswordImports?: Readonly<Record<string, PasswordMode>> | undefined;
  /** What older hosts say instead. */
  readonly passwordImportAvailable?: boolean;
  readonly safariPasswordImportAvailable?: boolean;
};

export interface ImportSelection {
  readonly browserId: string;
  /** Empty when none is chosen. */
  readonly profileId: string;
  readonly passwordImportMode: PasswordMode | null;
  readonly includeOpenTabs: boolean;
  readonly includePasswords: boolean;
}

/** The "Import browser data" page. It shows what it is told, and its buttons only name an action. */
export interface ImportPanelFeature {
  setHandlers(handlers: Readonly<Record<ImportAction, () => unknown>>): void;
  showLoading(message?: string): void;
  /** `finishFolderChoice`: the chooser for Safari's folder is gone. */
  showStatus(status: ImportPanelStatus, options?: { readonly finishFolderChoice?: boolean }): void;
  showImporting(options?: { readonly passwordsOnly?: boolean }): void;
  showChoosingFolder(): void;
  showResult(result: ImportOutcome): void;
  showError(message: string, reason?: string): void;
  getSelection(): ImportSelection;
}
