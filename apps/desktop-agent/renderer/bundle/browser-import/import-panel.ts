// What the "Import browser data" page knows: the browsers, what is chosen, and how the import goes.
import type { ImportableBrowser, ImportableProfile } from '#shared/browser-import/contract.ts';
import { isOneOf, isRecord } from '#shared/checks.ts';
import type {
  ImportAction,
  ImportPanelFeature,
  ImportPanelStatus,
} from '../../contracts/browser-import/import-panel.ts';
import type { ImportOutcome, PasswordMode } from '../../contracts/browser-import/operations.ts';
import { createObservableStore } from '../core/observable-store.ts';
import {
  markPasswordsPending,
  onPendingBrowserSetup,
  type PendingBrowserSetup,
  readPendingBrowserSetup,
} from './pending-browser-setup.ts';

/** What an import is doing. Shown only while its browser is the selected one. */
export type BrowserImportActivity = { readonly browserId: string } & (
  | { readonly kind: 'importing'; readonly passwordsOnly: boolean }
  | { readonly kind: 'complete'; readonly result: ImportOutcome }
  | { readonly kind: 'choosing_folder' }
  | { readonly kind: 'error'; readonly message: string; readonly reason: string }
);

export interface ImportPanelState {
  readonly phase: 'loading' | 'unavailable' | 'error' | 'ready';
  /** Of every phase but `ready`. */
  readonly message: string;
  readonly browsers: readonly ImportableBrowser[];
  /** Bookmarks of all imports so far. */
  readonly importedTotal: number;
  readonly passwordModes: Readonly<Record<string, PasswordMode>>;
  readonly browserId: string;
  /** Empty when none is chosen. */
  readonly profileId: string;
  /** The browser whose chosen profile is gone, so that another must be chosen on purpose. */
  readonly recoveryBrowserId: string;
  readonly activity: BrowserImportActivity | null;
  readonly pending: readonly PendingBrowserSetup[];
}

export const importPanel = createObservableStore<ImportPanelState>({
  phase: 'loading',
  message: '',
  browsers: [],
  importedTotal: 0,
  passwordModes: {},
  browserId: '',
  profileId: '',
  recoveryBrowserId: '',
  activity: null,
  pending: [],
});

let handlers: Readonly<Partial<Record<ImportAction, () => unknown>>> = {};

export const act = (action: ImportAction): void => void handlers[action]?.();

export const isInstalled = ({ profiles }: ImportableBrowser) => profiles.length > 0;

export function selectedBrowser({ browsers, browserId }: ImportPanelState): ImportableBrowser | undefined {
  return browsers.find((browser) => browser.id === browserId && isInstalled(browser));
}

export function selectedProfile(state: ImportPanelState): ImportableProfile | undefined {
  return selectedBrowser(state)?.profiles.find(({ id }) => id === state.profileId);
}

export function hasPendingPasswordJob({ pending, browserId, profileId }: ImportPanelState): boolean {
  return pending.some(
    (job) => job.kind === 'passwords' && job.browserId === browserId && job.profileId === profileId,
  );
}

export function chooseBrowser(browserId: string): void {
  const browser = importPanel.snapshot().browsers.find(({ id }) => id === browserId);
  const profileId = browser?.profiles[0]?.id;
  if (profileId) importPanel.patch({ browserId, profileId, recoveryBrowserId: '', activity: null });
}

export const chooseProfile = (profileId: string): void =>
  void importPanel.patch({ profileId, activity: null });

function begin(activity: BrowserImportActivity): void {
  importPanel.patch({ activity });
}

export const chromeImportPanel = Object.freeze<ImportPanelFeature>({
  setHandlers(given) {
    handlers = given;
  },

  showLoading: (message = 'Looking for browsers on this computer.') =>
    void importPanel.patch({ phase: 'loading', message }),

  showStatus(status, { finishFolderChoice = false } = {}) {
    const passwordModes = passwordModesOf(status) ?? importPanel.snapshot().passwordModes;
    if (status.available === false) {
      const message = status.message || 'Importing from other browsers is unavailable in this edition.';
      importPanel.patch({ phase: 'unavailable', message, passwordModes, browsers: [] });
      return;
    }
    const state = importPanel.snapshot();
    const staysBusy = state.activity?.kind === 'choosing_folder' && !finishFolderChoice;
    const isKept = staysBusy || isOneOf(state.activity?.kind, ['complete', 'importing']);
    importPanel.patch({
      phase: 'ready',
      passwordModes,
      browsers: status.browsers ?? [],
      importedTotal: status.summary?.counts.bookmarks ?? 0,
      ...select(state, status),
      activity: isKept ? state.activity : null,
      pending: readPendingBrowserSetup(),
    });
  },

  showImporting: ({ passwordsOnly = false } = {}) =>
    begin({ kind: 'importing', passwordsOnly, browserId: importPanel.snapshot().browserId }),

  showChoosingFolder: () => begin({ kind: 'choosing_folder', browserId: importPanel.snapshot().browserId }),

  showResult(result) {
    const { browserId, profileId, importedTotal } = importPanel.snapshot();
    const { passwordImportCanceled: canceled, passwordImportIncomplete: incomplete } = result;
    if (canceled !== undefined || incomplete !== undefined) {
      markPasswordsPending({ browserId, profileId }, canceled === true || incomplete === true);
    }
    importPanel.patch({
      importedTotal: result.summary?.counts.bookmarks ?? importedTotal,
      activity: { kind: 'complete', result, browserId },
      pending: readPendingBrowserSetup(),
    });
  },

  showError(message, reason = '') {
    const { phase, browserId } = importPanel.snapshot();
    if (phase === 'loading') importPanel.patch({ phase: 'error', message });
    else begin({ kind: 'error', message, reason, browserId });
  },

  getSelection() {
    const { browserId, profileId, passwordModes } = importPanel.snapshot();
    const passwordImportMode = passwordModes[browserId] ?? null;
    return {
      browserId,
      profileId,
      passwordImportMode,
      includeOpenTabs: true,
      includePasswords: passwordImportMode === 'direct',
    };
  },
});

/** Follows what the first run has finished meanwhile, and what another window has. */
export function followPendingBrowserSetup(): () => void {
  return onPendingBrowserSetup(() => {
    const { activity } = importPanel.patch({ pending: readPendingBrowserSetup() });
    const isSettled =
      activity?.kind === 'complete' &&
      hasPendingPasswords(activity.result) &&
      !hasPendingPasswordJob(importPanel.snapshot());
    if (isSettled) importPanel.patch({ activity: null });
  });
}

export const hasPendingPasswords = (result: ImportOutcome) =>
  result.passwordImportCanceled === true || result.passwordImportIncomplete === true;

/** Undefined when the status doesn't speak of passwords. */
function passwordModesOf(status: ImportPanelStatus): Record<string, PasswordMode> | undefined {
  const { browserPasswordImports, passwordImportAvailable, safariPasswordImportAvailable } = status;
  if (isRecord(browserPasswordImports)) {
    const modes = Object.entries(browserPasswordImports).filter(([, mode]) =>
      isOneOf(mode, ['direct', 'csv']),
    );
    return Object.fromEntries(modes) as Record<string, PasswordMode>;
  }
  if (passwordImportAvailable === undefined && safariPasswordImportAvailable === undefined) return undefined;
  return {
    ...(passwordImportAvailable && { chrome: 'direct' as const }),
    ...(safariPasswordImportAvailable && { safari: 'csv' as const }),
  };
}

/** Keeps the choice while it exists; else takes the browser that is most likely still to be imported. */
function select(
  { browserId, profileId, recoveryBrowserId }: ImportPanelState,
  { browsers = [], summary }: ImportPanelStatus,
): Pick<ImportPanelState, 'browserId' | 'profileId' | 'recoveryBrowserId'> {
  const installed = browsers.filter(isInstalled);
  const current = installed.find(({ id }) => id === browserId);
  const browser =
    current ??
    installed.find(({ profiles }) => profiles.every(({ importedAt }) => !importedAt)) ??
    installed.find(({ id }) => id === summary?.sources[0]?.source) ??
    installed[0];
  if (!browser) return { browserId: '', profileId: '', recoveryBrowserId: '' };
  if (!current)
    return { browserId: browser.id, profileId: browser.profiles[0]?.id ?? '', recoveryBrowserId: '' };
  const isThere = profileId === '' || current.profiles.some(({ id }) => id === profileId);
  return isThere
    ? { browserId, profileId, recoveryBrowserId }
    : { browserId, profileId: '', recoveryBrowserId: browserId };
}
