// What the import page's card says and offers in each state.
import { BRAND_NAME } from '#shared/brand-config.ts';
import { countedBookmarks } from '#shared/browser-import/contract.ts';
import { isOneOf } from '#shared/checks.ts';
import { pluralize } from '#shared/text/pluralize.ts';
import type { ImportAction } from '../../contracts/browser-import/import-panel.ts';
import type { ImportOutcome } from '../../contracts/browser-import/operations.ts';
import {
  hasPendingPasswordJob,
  hasPendingPasswords,
  type ImportPanelState,
  isInstalled,
  selectedBrowser,
  selectedProfile,
} from './import-panel.ts';

export interface BrowserImportView {
  readonly tone: '' | 'is-error' | 'is-importing' | 'is-complete' | 'is-attention';
  readonly status: string;
  readonly title: string;
  readonly copy: string;
  readonly primary?: ActionButton | undefined;
  readonly secondary?: ActionButton | undefined;
  /** Offers the bookmarks. */
  readonly showView: boolean;
  /** Offers the browsers and profiles. */
  readonly showChoices: boolean;
  readonly steps: readonly string[];
  /** Nothing can be pressed. */
  readonly busy: boolean;
}

export interface ActionButton {
  readonly label: string;
  readonly action: ImportAction;
  readonly disabled?: boolean;
}

const FOLDER_REASONS = [
  'safari_folder_required',
  'safari_folder_unreadable',
  'wrong_safari_folder',
  'safari_data_missing',
  'native_unavailable',
  'picker_busy',
];
const FOLDER_STEPS = [
  'In the folder chooser, press ⌘⇧G, enter ~/Library/Safari, and press Return.',
  'Click Allow Safari folder, then click Import here.',
];
const RECHECK: ActionButton = { label: 'Check again', action: 'recheck' };
const IMPORT: ActionButton = { label: 'Import', action: 'run' };
const IMPORT_AGAIN: ActionButton = { label: 'Import again', action: 'run' };
const IMPORT_PASSWORDS: ActionButton = { label: 'Import passwords', action: 'retryPasswords' };
const PASSWORDS_PENDING = 'Password import is pending. Continue when you’re ready.';

export function browserImportStatusView(state: ImportPanelState): BrowserImportView {
  const { phase, message, browsers, importedTotal } = state;
  const view = {
    tone: '',
    copy: message,
    showView: importedTotal > 0,
    showChoices: false,
    steps: [],
    busy: false,
  } as const;
  if (phase === 'loading')
    return { ...view, status: 'Checking browsers', title: 'Looking for browsers', showView: false };
  if (phase === 'unavailable')
    return { ...view, status: 'Unavailable in this edition', title: 'Browser import', showView: false };
  if (phase === 'error')
    return {
      ...view,
      tone: 'is-error',
      status: 'Import unavailable',
      title: 'Browser import',
      primary: RECHECK,
    };
  if (!browsers.some(isInstalled)) {
    const names = new Intl.ListFormat('en').format(browsers.map(({ name }) => name));
    return {
      ...view,
      status: 'No browsers found',
      title: 'Nothing to import yet',
      copy: `${BRAND_NAME} looks for ${names} on this computer. Open one of them at least once, then check again.`,
      primary: RECHECK,
    };
  }
  const csv: ActionButton = { label: 'Import password CSV', action: 'retryPasswords' };
  return {
    ...view,
    showChoices: true,
    title: `${selectedBrowser(state)?.name ?? 'Browser'} data`,
    secondary: state.passwordModes[state.browserId] === 'csv' ? csv : undefined,
    ...activityCard(state),
  };
}

type Card = Pick<BrowserImportView, 'status' | 'copy'> & Partial<BrowserImportView>;

function activityCard(state: ImportPanelState): Card {
  const { importedTotal } = state;
  const browser = selectedBrowser(state)?.name ?? 'the browser';
  const activity = state.activity?.browserId === state.browserId ? state.activity : null;

  if (activity?.kind === 'importing') {
    return {
      tone: 'is-importing',
      status: `Importing from ${browser}`,
      copy: activity.passwordsOnly
        ? 'Complete password import in the native dialog.'
        : `Reading ${browser} locally and finding your most-used sites.`,
      primary: { label: 'Importing', action: 'run', disabled: true },
      busy: true,
    };
  }
  if (activity?.kind === 'complete') {
    const { result } = activity;
    const copy = summarySentence(result, browser);
    if (hasPendingPasswords(result)) {
      const status = 'Password import pending';
      const isImported = result.imported.bookmarks !== undefined || selectedProfile(state)?.importedAt;
      const secondary = isImported ? IMPORT_AGAIN : IMPORT;
      return { tone: 'is-attention', status, copy, primary: IMPORT_PASSWORDS, secondary };
    }
    const hasWarnings = result.warning || result.openTabsIncomplete;
    const status = hasWarnings ? 'Imported with warnings' : 'Import complete';
    return { tone: 'is-complete', status, copy, primary: IMPORT_AGAIN };
  }
  if (activity?.kind === 'choosing_folder') {
    return {
      tone: 'is-attention',
      status: 'Choose Safari in the folder chooser',
      copy: 'Allow access to the Safari folder in the macOS chooser, or cancel to try again later.',
      primary: { label: 'Waiting for selection', action: 'chooseFolder', disabled: true },
      busy: true,
    };
  }
  const needsFolder = selectedProfile(state)?.accessRequired === 'safari_folder';
  if (needsFolder || isOneOf(activity?.reason, FOLDER_REASONS)) {
    return {
      tone: 'is-attention',
      status: 'Choose Safari folder',
      copy:
        activity?.message ||
        'macOS needs your permission to read Safari bookmarks and history. Choose the Safari folder to allow access to that folder.',
      primary: { label: 'Choose Safari folder', action: 'chooseFolder' },
      steps: FOLDER_STEPS,
    };
  }
  if (activity) {
    const kept = importedTotal > 0 ? ' Your previously imported bookmarks are still available.' : '';
    return {
      tone: 'is-error',
      status: 'Import failed',
      copy: `Nothing new was imported. ${activity.message || 'Import is unavailable.'}${kept}`,
      primary: { label: 'Try again', action: 'run' },
    };
  }
  return restingCard(state);
}

function restingCard(state: ImportPanelState): Card {
  const profile = selectedProfile(state);
  if (hasPendingPasswordJob(state)) {
    // Passwords may have been tried alone, before anything else was imported.
    const isImported = Boolean(profile?.importedAt);
    return {
      status: 'Password import pending',
      copy: isImported
        ? 'Your browser data is imported. Continue password import whenever you’re ready.'
        : PASSWORDS_PENDING,
      primary: IMPORT_PASSWORDS,
      secondary: isImported ? IMPORT_AGAIN : IMPORT,
    };
  }
  if (profile?.needsReimport) {
    return {
      status: 'Update needed',
      copy: `Your earlier import did not keep searchable bookmark records. Re-import once to add them to ${BRAND_NAME}.`,
      primary: { label: 'Re-import', action: 'run' },
    };
  }
  if (profile?.importedAt) {
    const { importedBookmarks: count } = profile;
    const verb = count === 1 ? 'is' : 'are';
    return {
      status: 'Imported',
      copy: `${pluralize(count, 'bookmark')} from this profile ${verb} in ${BRAND_NAME}. Import again to bring over anything new.`,
      primary: IMPORT_AGAIN,
    };
  }
  const withPasswords = state.passwordModes[state.browserId] === 'direct';
  return {
    status: 'Ready to import',
    copy: `Import bookmarks${withPasswords ? ', open tabs, and saved passwords' : ' and open tabs'}. Your current browser stays unchanged.`,
    primary: { ...IMPORT, disabled: !profile },
  };
}

function summarySentence(result: ImportOutcome, browser: string): string {
  // Passwords may have been imported alone.
  const { bookmarks, history = 0 } = result.imported;
  const ranked = history > 0 ? ` and ranked Apps using ${pluralize(history, 'frequently visited site')}` : '';
  const passwords = hasPendingPasswords(result) ? PASSWORDS_PENDING : result.passwordMessage;
  return [
    bookmarks !== undefined && `Imported ${countedBookmarks(bookmarks)} from ${browser}${ranked}.`,
    result.openTabsMessage,
    passwords,
    result.warning,
    result.presentationWarning,
  ]
    .filter(Boolean)
    .join(' ');
}
