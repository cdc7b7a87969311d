// What there is to do after the welcome, each as a job that the runner carries out and the progress card shows.

import { countedBookmarks } from '#shared/browser-import/contract.ts';
import { isOneOf } from '#shared/checks.ts';
import type { SentVerification } from '#shared/settings/account.ts';
import { pluralize } from '#shared/text/pluralize.ts';
import type { PendingBrowserSetup } from '../../browser-import/contract.ts';
import {
  type BookmarkImportResult,
  type Help,
  type ImportReadiness,
  type ImportSource,
  loadReadiness,
} from './import-sources.ts';

export interface SetupJob {
  /** Unique within a runner. */
  readonly id: string;
  readonly kind?: 'bookmarks' | 'passwords' | 'discovery';
  /** The browser that it belongs to. */
  readonly groupId?: string;
  readonly groupLabel?: string;
  readonly label: string;
  readonly retryLabel?: string;
  /** While it is queued or runs. */
  readonly pending: string;
  /** When it is done and has nothing better to say. */
  readonly complete: string;
  readonly failure: string;
  readonly skipMessage?: string;
  readonly actionLabel?: string;
  /** While it waits for the person. */
  readonly permissionMessage?: string;
  readonly permissionHelp?: Help | undefined;
  readonly completeStatus?: string;
  readonly requiresFile?: boolean;
  readonly exportSteps?: readonly string[] | undefined;
  /** As a follow-up: runs at once instead of waiting for the person. */
  readonly startWithImport?: boolean;
  /** Lets it be offered again after a restart. */
  readonly resume?: PendingBrowserSetup;
  readonly run: Attempt;
}

/** One attempt. It fails when it could not be done. */
export type Attempt = () => Promise<Outcome>;

export type Outcome = WaitsForPerson | NeedsAttention | Finished;

interface WaitsForPerson {
  readonly requiresPermission: true;
  readonly message: string;
  readonly actionLabel: string;
  readonly permissionHelp?: Help;
  readonly requiresFile?: boolean;
  readonly exportSteps?: readonly string[] | undefined;
  readonly canceled?: boolean;
  /** What the person's action starts. */
  readonly run: Attempt;
}

interface NeedsAttention {
  readonly needsAttention: true;
  readonly message: string;
  readonly retry?: Attempt;
}

interface Finished {
  readonly completionMessage?: string | undefined;
  readonly completeStatus?: string | undefined;
  /** There was nothing to bring over. */
  readonly empty?: boolean;
  /** The message tells what is still to be done, and stays until the person goes on. */
  readonly staysOpen?: boolean;
  readonly warning?: string | undefined;
  /** Does it again, after a warning. */
  readonly retry?: Attempt;
  readonly followUps?: readonly SetupJob[];
}

const FAILED = 'Couldn’t import bookmarks.';
const LEFT_FOR_LATER = 'Left for later. Continue in Preferences.';

export function bookmarkImportJob({
  source,
  selectedProfileId = '',
  readiness,
  includeOpenTabs = false,
  includePasswords = false,
}: {
  readonly source: ImportSource;
  readonly selectedProfileId?: string;
  readonly readiness: Promise<ImportReadiness>;
  readonly includeOpenTabs?: boolean;
  readonly includePasswords?: boolean;
}): SetupJob {
  const { id, label, access } = source;

  async function run(): Promise<Outcome> {
    const ready = await readiness;
    if (!ready.canImport && !ready.completed) throw new Error(ready.message);
    const profileId = selectedProfileId || ready.selectedProfileId || ready.profiles[0]?.id || '';
    return ready.accessRequired && access ? askForFolder(ready, profileId) : bringOver(ready, profileId);
  }

  async function bringOver(ready: ImportReadiness, profileId: string): Promise<Outcome> {
    const result = await source.importBookmarks(profileId, { includeOpenTabs });
    if (result.accessRequired && access) return askForFolder(ready, profileId);
    if (!result.ok) return { needsAttention: true, message: result.message || FAILED };
    const isEmpty = result.bookmarkCount === 0 && !result.openTabCount;
    const offersPasswords =
      ready.passwordImportAvailable &&
      source.importPasswords &&
      (includePasswords || !source.passwordAutoImportAvailable);
    return {
      completionMessage: bookmarkSummary(result, label),
      empty: isEmpty,
      completeStatus: isEmpty ? 'None found' : undefined,
      warning:
        result.warning ||
        (result.needsAttention
          ? 'Some browser data could not be imported. Retry or continue in Preferences.'
          : undefined),
      retry: () => bringOver(ready, profileId),
      followUps: offersPasswords
        ? [passwordImportJob({ source, profileId, startWithImport: includePasswords })]
        : [],
    };
  }

  function askForFolder(ready: ImportReadiness, profileId: string): Outcome {
    if (!access) throw new Error('This browser needs no folder.');
    const { message, actionLabel, help, request } = access;
    const ask: Attempt = async () => {
      const answer = await request();
      if (answer.canceled) return askForFolder(ready, profileId);
      if (answer.ok) return bringOver(ready, profileId);
      return { needsAttention: true, message: answer.message || message, retry: ask };
    };
    return { requiresPermission: true, message, actionLabel, permissionHelp: help, run: ask };
  }

  return {
    id,
    kind: 'bookmarks',
    groupId: id,
    groupLabel: label,
    label: `${label} bookmarks`,
    retryLabel: `Retry ${label}`,
    actionLabel: 'Continue import',
    pending: `Importing ${label} bookmarks…`,
    complete: `${label} bookmarks imported.`,
    failure: FAILED,
    skipMessage: LEFT_FOR_LATER,
    resume: {
      browserId: id,
      profileId: selectedProfileId,
      kind: 'bookmarks',
      includeOpenTabs,
      includePasswords,
    },
    run,
  };
}

function bookmarkSummary(result: BookmarkImportResult, browser: string): string {
  const { bookmarkCount: count, savedAppCount = 0, openTabsMessage = '', warning = '' } = result;
  const counted = count ? `${countedBookmarks(count)} imported.` : 'No bookmarks to import.';
  const apps = savedAppCount > 0 && `${pluralize(savedAppCount, 'app shortcut')} added.`;
  return [
    Number.isFinite(count) ? counted : `${browser} bookmarks imported.`,
    // A warning stands behind this by itself.
    !warning.includes(openTabsMessage) && openTabsMessage,
    apps || (result.appsPending && count !== 0 && 'App shortcuts pending.'),
    result.presentationWarning,
  ]
    .filter(Boolean)
    .join(' ');
}

export function passwordImportJob({
  source,
  profileId,
  startWithImport = false,
}: {
  readonly source: ImportSource;
  readonly profileId: string;
  readonly startWithImport?: boolean;
}): SetupJob {
  const { id, label, importPasswords, importPasswordsFromFile, passwordExportSteps: exportSteps } = source;

  const attempt =
    (fromFile: boolean): Attempt =>
    async () => {
      const bringOver = fromFile ? importPasswordsFromFile : importPasswords;
      if (!bringOver) throw new Error('This browser’s passwords can’t be imported.');
      const result = await bringOver(profileId);
      const needsFile = result.incomplete && isOneOf(result.code, ['unsupported', 'missing']);
      if (!fromFile && needsFile && importPasswordsFromFile)
        return {
          requiresPermission: true,
          message:
            'Direct import is unavailable for this profile. Export its passwords as CSV to continue, or skip for now.',
          actionLabel: 'Choose exported CSV',
          requiresFile: true,
          exportSteps,
          run: attempt(true),
        };
      if (result.canceled)
        return {
          requiresPermission: true,
          canceled: true,
          message: 'Password import is pending. Import whenever you’re ready.',
          actionLabel: 'Import passwords',
          run: attempt(fromFile),
        };
      if (result.incomplete)
        return {
          needsAttention: true,
          message: result.message || 'Password import needs your attention.',
          retry: attempt(fromFile),
        };
      const { importedCount, conflictCount = 0, skippedCount = 0 } = result;
      const nothing = conflictCount > 0 ? 'Kept existing' : skippedCount > 0 ? 'Not imported' : 'None found';
      return {
        completionMessage: result.message,
        empty: importedCount === 0 && conflictCount === 0,
        completeStatus: importedCount === 0 ? nothing : undefined,
      };
    };

  return {
    id: `${id}-passwords`,
    kind: 'passwords',
    groupId: id,
    groupLabel: label,
    label: 'Passwords',
    actionLabel: source.passwordActionLabel ?? 'Import passwords',
    permissionMessage: source.passwordPermissionMessage ?? `Import your saved ${label} passwords.`,
    permissionHelp: source.passwordHelp,
    pending: source.passwordPending ?? 'Importing saved passwords. You can keep browsing.',
    complete: 'Password import finished.',
    failure: 'Couldn’t import passwords.',
    requiresFile: source.passwordFileRequired === true,
    exportSteps,
    startWithImport,
    resume: { browserId: id, profileId, kind: 'passwords' },
    run: attempt(false),
  };
}

/** Looks after the browsers that had not been found yet when the person went on. */
export function browserDiscoveryJob(parts: {
  readonly sources: Promise<readonly ImportSource[]>;
  /** Those that have jobs already. */
  readonly excludedIds: readonly string[];
  readonly readiness: ReadonlyMap<string, Promise<ImportReadiness>>;
}): SetupJob {
  async function jobFor(source: ImportSource): Promise<SetupJob[]> {
    const readiness = parts.readiness.get(source.id) ?? loadReadiness(source);
    const { canImport, completed, selectedProfileId } = await readiness;
    if (!canImport || completed) return [];
    const includePasswords = source.passwordAutoImportAvailable === true;
    const job = bookmarkImportJob({
      source,
      selectedProfileId,
      readiness,
      includeOpenTabs: true,
      includePasswords,
    });
    return [{ ...job, startWithImport: true }];
  }

  return {
    id: 'browser-import-discovery',
    kind: 'discovery',
    label: 'Find browsers',
    actionLabel: 'Find browsers',
    pending: 'Looking for browsers to import…',
    permissionMessage: 'Look for other browsers on this computer.',
    complete: 'Browser discovery complete.',
    failure: 'Couldn’t finish browser discovery.',
    skipMessage: LEFT_FOR_LATER,
    async run() {
      const left = (await parts.sources).filter(({ id }) => !parts.excludedIds.includes(id));
      return { followUps: (await Promise.all(left.map(jobFor))).flat() };
    },
  };
}

export function emailVerificationJob(
  email: string,
  requestVerification: (email: string) => Promise<SentVerification>,
): SetupJob {
  return {
    id: 'email',
    label: 'Email verification',
    actionLabel: 'Send verification email',
    permissionMessage: 'Your verification email hasn’t been sent yet.',
    completeStatus: 'Email sent',
    pending: 'Getting your verification link…',
    complete: 'Verification email sent. Check your inbox.',
    failure: 'Verification email wasn’t sent.',
    resume: { kind: 'email', address: email },
    async run() {
      const { savedIn } = await requestVerification(email);
      if (!savedIn) return {};
      const completionMessage = `Open the verification link in ${savedIn}.`;
      return { completionMessage, completeStatus: 'Link ready', staysOpen: true };
    },
  };
}
