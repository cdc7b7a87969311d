// Importing from other browsers as the first run does it.

import { countedBookmarks } from '#shared/browser-import/contract.ts';
import { membersOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { createEpoch } from '#shared/epoch.ts';
import type {
  ChromeImportOnboardingFeature,
  OnboardingImport,
  OnboardingImportResult,
  OnboardingImportSelection,
  OnboardingImportStatus,
} from '../../contracts/browser-import/onboarding-import.ts';
import type { ImportOutcome, PasswordMode } from '../../contracts/browser-import/operations.ts';

const CONTEXT = { context: 'onboarding' } as const;

export const createOnboardingImport: ChromeImportOnboardingFeature['init'] = ({
  apiRequest,
  chromeImport,
}) => {
  const loads = createEpoch();
  let passwordModes: Readonly<Record<string, PasswordMode>> = {};
  let last: OnboardingImportSelection | undefined;

  async function loadOnboardingChromeImport(): Promise<OnboardingImportStatus> {
    const isLatest = loads.begin();
    const response = await apiRequest('/api/browser-import/status');
    const status = await response.json();
    const passwords = await window.orvanBrowser?.getPasswordManagerStatus?.().catch(() => null);
    const direct = passwords?.directChromeImportAvailable === true;
    const safari = passwords?.safariPasswordImportAvailable === true;
    const modes: Readonly<Record<string, PasswordMode>> = passwords?.browserPasswordImports ?? {
      ...(direct && { chrome: 'direct' }),
      ...(safari && { safari: 'csv' }),
    };
    if (isLatest()) passwordModes = modes;
    if (!response.ok || !status.ok)
      throw new Error(
        ('error' in status && status.error) || 'Chrome import is unavailable. You can continue.',
      );
    return {
      ...status,
      passwordImportAvailable: direct,
      safariPasswordImportAvailable: safari,
      browserPasswordImports: modes,
      ...chromeReadiness(status),
    };
  }

  async function importChromeProfileForOnboarding(
    selection: OnboardingImportSelection,
  ): Promise<OnboardingImportResult> {
    const { browserId, profileId, includePasswords = false, includeOpenTabs = false } = selection;
    const passwordImportMode = passwordModes[browserId] ?? null;
    try {
      const result = await chromeImport.runProfileImport(profileId, {
        ...CONTEXT,
        browserId,
        passwordImportMode,
        includePasswords: includePasswords && passwordImportMode !== null,
        includeOpenTabs,
      });
      last = { browserId, profileId };
      return importResult(result);
    } catch (error) {
      const message = errorMessage(error) || 'Browser import failed. Nothing was changed.';
      return { ok: false, reason: textOf(membersOf(error).reason), message };
    }
  }

  return Object.freeze<OnboardingImport>({
    loadOnboardingChromeImport,
    importChromeProfileForOnboarding,
    async retryOnboardingPasswords(selection = last) {
      const { browserId, profileId, passwordImportMode: wanted } = selection ?? {};
      if (!browserId || !profileId)
        return {
          passwordImportIncomplete: true,
          passwordImportMessage: 'Choose a browser in Preferences → Import browser data.',
        };
      const known = passwordModes[browserId] ?? null;
      const result = await chromeImport.runPasswordImport(profileId, {
        ...CONTEXT,
        browserId,
        passwordImportMode: known && (wanted ?? known),
      });
      return { ...result, passwordImportMessage: result.passwordMessage };
    },
  });
};

/** How it stands with Chrome, which the first-run guide asks about. */
function chromeReadiness({
  available,
  message,
  browsers = [],
  activeProfile,
}: Partial<OnboardingImportStatus>) {
  if (available === false) {
    const reason = message || 'Chrome import is unavailable in this edition. You can continue.';
    return { canImport: false, message: reason };
  }
  const profiles = browsers.find(({ id }) => id === 'chrome')?.profiles ?? [];
  const selected = profiles.find(({ id }) => id === activeProfile?.id) ?? profiles[0];
  if (!selected)
    return {
      canImport: false,
      message: 'No local Google Chrome profile was found. You can continue.',
    };
  const found = { profiles, selectedProfileId: selected.id };
  if (profiles.some(({ importedAt, needsReimport }) => importedAt && !needsReimport))
    return { ...found, completed: true, message: 'Your Chrome bookmarks and most-used sites are ready.' };
  const question =
    profiles.length === 1
      ? 'Chrome profile found. Choose whether to import it.'
      : 'Choose a Chrome profile to import.';
  return { ...found, canImport: true, message: question };
}

function importResult(result: ImportOutcome): OnboardingImportResult {
  const { imported, openTabsMessage = '', openTabsIncomplete = false, warning = '' } = result;
  const bookmarkCount = imported.bookmarks ?? result.summary?.counts.bookmarks ?? 0;
  const savedAppCount = result.savedApps?.length ?? 0;
  const isLackingPasswords = result.passwordImportIncomplete === true;
  const sentences = [
    `Imported ${countedBookmarks(bookmarkCount)}${savedAppCount > 0 ? ' and added your most-used sites to Apps' : ''}.`,
    openTabsMessage,
    warning,
    result.passwordMessage,
    isLackingPasswords &&
      'You can continue browsing and retry passwords in Preferences → Import browser data.',
  ];
  return {
    ok: true,
    message: sentences.filter(Boolean).join(' '),
    bookmarkCount,
    openTabCount: imported.openTabs ?? 0,
    openTabsMessage,
    savedAppCount,
    appsPending: result.appsPending === true,
    warning: [warning, openTabsIncomplete && openTabsMessage].filter(Boolean).join(' '),
    presentationWarning: result.presentationWarning ?? '',
    passwordImportIncomplete: isLackingPasswords,
    needsAttention: Boolean(warning) || openTabsIncomplete || isLackingPasswords,
  };
}
