// The browsers on this computer that the first run can bring data over from.
import type {
  ImportableProfile,
  ImportBrowserId,
  SafariFolderChoice,
} from '#shared/browser-import/contract.ts';
import { isOneOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type {
  OnboardingImportResult,
  OnboardingImportSelection,
  OnboardingImportStatus,
  PasswordRetryResult,
} from '../../../contracts/browser-import/onboarding-import.ts';

export interface ImportLoaders {
  readonly loadImport?: () => Promise<OnboardingImportStatus>;
  readonly startImport?: (selection: OnboardingImportSelection) => Promise<OnboardingImportResult>;
  readonly retryPasswords?: (selection: OnboardingImportSelection) => Promise<PasswordRetryResult>;
  readonly chooseSafariFolder?: (() => Promise<SafariFolderChoice>) | undefined;
}

export interface Help {
  /** A short question, and its answer. */
  readonly summary: string;
  readonly description: string;
}

export interface ImportSource {
  /** The browser's id. */
  readonly id: string;
  readonly label: string;
  /** The host reads the passwords itself, after the system has asked the person. */
  readonly passwordAutoImportAvailable?: boolean;
  readonly loadProfiles: () => Promise<Partial<ImportReadiness>>;
  readonly importBookmarks: (
    profileId: string,
    options?: { readonly includeOpenTabs?: boolean },
  ) => Promise<BookmarkImportResult>;
  readonly importPasswords?: (profileId: string) => Promise<PasswordImportResult>;
  readonly importPasswordsFromFile?: (profileId: string) => Promise<PasswordImportResult>;
  readonly passwordExportSteps?: readonly string[];
  /** Passwords always come from a file that the person exports. */
  readonly passwordFileRequired?: boolean;
  readonly passwordPermissionMessage?: string;
  readonly passwordActionLabel?: string;
  readonly passwordPending?: string;
  readonly passwordHelp?: Help;
  readonly passwordIntro?: string;
  /** For a browser whose data the system guards. */
  readonly access?: FolderAccess;
}

export interface FolderAccess {
  readonly message: string;
  readonly actionLabel: string;
  readonly help: Help;
  readonly request: () => Promise<{
    readonly ok?: boolean;
    readonly canceled?: boolean;
    readonly message?: string;
  }>;
}

/** What of a browser can be imported now. */
export interface ImportReadiness {
  readonly canImport: boolean;
  /** A profile was imported already and needs no other import. */
  readonly completed: boolean;
  /** The person has to allow a folder first. */
  readonly accessRequired: boolean;
  readonly passwordImportAvailable: boolean;
  readonly profiles: readonly ImportableProfile[];
  readonly selectedProfileId: string;
  readonly message: string;
}

export type BookmarkImportResult = Partial<OnboardingImportResult> & { readonly accessRequired?: boolean };

export interface PasswordImportResult {
  readonly code?: string | undefined;
  readonly canceled?: boolean | undefined;
  readonly incomplete?: boolean | undefined;
  readonly message?: string | undefined;
  readonly importedCount?: number | null | undefined;
  readonly skippedCount?: number | undefined;
  readonly conflictCount?: number | undefined;
}

export const UNAVAILABLE = 'Browser import is unavailable on this device.';
const ASKING_SYSTEM = 'Complete the macOS permission prompt to import passwords. You can keep browsing.';

/** Fails when the browsers can't be looked up. */
export async function loadBrowserSetupSources(
  loaders: ImportLoaders,
): Promise<{ readonly sources: readonly ImportSource[]; readonly message?: string }> {
  const status = await loaders.loadImport?.();
  if (!status?.browsers) return { sources: [chromeImportSource(loaders, status)] };
  if (status.available === false) return { sources: [], message: status.message || UNAVAILABLE };
  return { sources: status.browsers.map((browser) => browserSource(loaders, status, browser)) };
}

/** The browser to offer when nobody has said which ones there are. */
function chromeImportSource(loaders: ImportLoaders, loaded?: OnboardingImportStatus): ImportSource {
  return {
    id: 'chrome',
    label: 'Chrome',
    loadProfiles: async () => loaded ?? (await loaders.loadImport?.()) ?? {},
    importBookmarks: bookmarkImport(loaders, 'chrome'),
    importPasswords: (profileId) =>
      passwordImportResult(loaders.retryPasswords, { browserId: 'chrome', profileId }),
    passwordPending: ASKING_SYSTEM,
    passwordHelp: {
      summary: 'Why is permission needed?',
      description:
        'macOS protects your Chrome passwords with Keychain. “Allow” grants one-time access and may prompt twice; “Always Allow” grants ongoing access to this importer. Imported passwords stay encrypted on this device.',
    },
  };
}

function browserSource(
  loaders: ImportLoaders,
  { browserPasswordImports, activeProfile }: OnboardingImportStatus,
  { id, name, accessMethod, profiles }: NonNullable<OnboardingImportStatus['browsers']>[number],
): ImportSource {
  const mode = browserPasswordImports[id];
  const selected = profiles.find((profile) => profile.id === activeProfile?.id) ?? profiles[0];
  const importPasswords = (passwordImportMode?: 'csv') => (profileId: string) =>
    passwordImportResult(loaders.retryPasswords, {
      browserId: id,
      profileId,
      ...(passwordImportMode && { passwordImportMode }),
    });
  const chooseFolder = loaders.chooseSafariFolder ?? window.orvanBrowser?.chooseSafariImportFolder;
  return {
    id,
    label: name,
    passwordAutoImportAvailable: mode === 'direct',
    loadProfiles: async () => ({
      canImport: profiles.length > 0,
      completed: profiles.some(({ importedAt, needsReimport }) => importedAt && !needsReimport),
      accessRequired: profiles.some(({ accessRequired }) => accessRequired === 'safari_folder'),
      passwordImportAvailable: Boolean(mode),
      profiles,
      selectedProfileId: selected?.id ?? '',
    }),
    importBookmarks: bookmarkImport(loaders, id),
    ...(mode && { importPasswords: importPasswords(), passwordExportSteps: passwordExportSteps(id) }),
    ...(mode === 'direct' && {
      importPasswordsFromFile: importPasswords('csv'),
      passwordPending: ASKING_SYSTEM,
      passwordHelp: {
        summary: 'Why is permission needed?',
        description: `macOS protects ${name} passwords with Keychain. Allow access when prompted. Imported passwords stay encrypted on this device.`,
      },
    }),
    ...(mode === 'csv' && {
      passwordFileRequired: true,
      passwordPermissionMessage: `Export passwords from ${name} as a CSV file, then choose the exported file here.`,
      passwordActionLabel: 'Choose exported CSV',
      passwordPending: 'Choose the exported password CSV in the file picker.',
    }),
    ...(accessMethod === 'safari_folder' &&
      chooseFolder && {
        access: {
          message: `Allow access to the ${name} folder.`,
          actionLabel: `Choose ${name} folder`,
          help: {
            summary: 'Why is folder access needed?',
            description: `macOS protects ${name} data. The folder chooser opens at the ${name} folder; select Allow ${name} folder to import its bookmarks and history.`,
          },
          request: () => chooseFolder(),
        },
      }),
  };
}

function bookmarkImport({ startImport }: ImportLoaders, browserId: string): ImportSource['importBookmarks'] {
  return async (profileId, { includeOpenTabs = false } = {}) => {
    const result = await startImport?.({ browserId, profileId, includePasswords: false, includeOpenTabs });
    const needsFolder = isOneOf(result?.reason, ['safari_folder_required', 'safari_folder_unreadable']);
    return needsFolder ? { ok: false, accessRequired: true } : { ...result };
  };
}

async function passwordImportResult(
  retryPasswords: ImportLoaders['retryPasswords'],
  selection: OnboardingImportSelection,
): Promise<PasswordImportResult> {
  const answer = await retryPasswords?.(selection);
  if (!answer) return { incomplete: true };
  return {
    code: answer.passwordImportCode,
    canceled: answer.passwordImportCanceled,
    incomplete: answer.passwordImportIncomplete,
    message: answer.passwordImportMessage,
    importedCount: answer.passwordImportedCount,
    skippedCount: answer.passwordSkippedCount,
    conflictCount: answer.passwordConflictCount,
  };
}

const FIRST_EXPORT_STEP: Readonly<Record<string, string>> = {
  chrome: 'In Chrome, open Google Password Manager → Settings → Export passwords.',
  edge: 'In Edge, open the menu → Passwords, then the password menu → Export passwords.',
  safari: 'On your Mac, open Passwords, unlock it, then choose File → Export All Passwords to File.',
} satisfies { readonly [Id in ImportBrowserId]?: string };

export function passwordExportSteps(browserId: string): readonly string[] {
  return [
    FIRST_EXPORT_STEP[browserId] ??
      'Open the source browser’s password settings and choose its password export option.',
    'Save the export as a CSV file. Return here and choose that file.',
    'Delete the exported CSV after importing. It contains unencrypted passwords.',
  ];
}

/** Completes what a source says of itself. Nothing that is missing counts as ready. */
function importReadiness(given: Partial<ImportReadiness>): ImportReadiness {
  const profiles = Array.isArray(given.profiles) ? given.profiles : [];
  return {
    canImport: given.canImport === true,
    completed: given.completed === true,
    accessRequired: given.accessRequired === true,
    passwordImportAvailable: given.passwordImportAvailable === true,
    profiles,
    selectedProfileId: given.selectedProfileId ?? profiles[0]?.id ?? '',
    message: given.message ?? '',
  };
}

/** Finds out what can be imported. Never fails: what went wrong is told in the message. */
export function loadReadiness({ loadProfiles }: ImportSource): Promise<ImportReadiness> {
  return Promise.resolve()
    .then(loadProfiles)
    .then(importReadiness, (error) => importReadiness({ message: errorMessage(error) }));
}
