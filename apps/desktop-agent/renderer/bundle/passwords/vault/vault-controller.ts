// What the Password Manager's page knows and does. Its care is that no password stays in view longer than it must.
import { BRAND_NAME } from '#shared/brand-config.ts';
import { skippedEntries } from '#shared/passwords/skipped-entries.ts';
import type {
  PasswordVaultActions,
  PasswordVaultApi,
  PasswordVaultSettings,
  VaultAccount,
  VaultAction,
  VaultAnswer,
} from '#shared/passwords/vault.ts';
import { createObservableStore } from '../../core/observable-store.ts';
import { createSecretsInView } from './secrets-in-view.ts';
import {
  type ExcludedWebsite,
  excludedWebsites,
  matchingRecords,
  plural,
  recordKey,
  type SavedEntry,
  savedRecords,
} from './vault-records.ts';

export type VaultView = 'passwords' | 'checkup' | 'settings';
export type EditorMode = 'add' | 'account' | 'password';

export interface VaultState {
  readonly view: VaultView;
  readonly load: 'loading' | 'failed' | 'ready';
  readonly saved: readonly SavedEntry[];
  readonly excluded: readonly ExcludedWebsite[];
  /** `failed` when they could not be read. */
  readonly settings: PasswordVaultSettings | 'loading' | 'failed';
  readonly search: string;
  readonly selected: SavedEntry | null;
  /** Keys of the accounts to be deleted together. */
  readonly chosen: ReadonlySet<string>;
  /** The host is at work, and most often the person is answering it. */
  readonly pending: boolean;
  /** Stands in the dialog that is open, else on the page. */
  readonly status: { readonly text: string; readonly isError: boolean };
  /** Of the selected account, while it may be seen. */
  readonly revealed: string | null;
  readonly editor: VaultEditor | null;
  readonly isImporting: boolean;
  readonly importProfile: string;
  readonly importSummary: string;
  readonly reused: readonly (readonly VaultAccount[])[] | null;
}

export interface VaultEditor {
  readonly mode: EditorMode;
  readonly origin: string;
  readonly username: string;
  readonly password: string;
  readonly previousUsername?: string;
  readonly isPasswordShown: boolean;
  readonly isGenerated: boolean;
}

const STORAGE_FAILED = 'Password storage is unavailable. Reload this page to try again.';
const QUIET = Object.freeze({ text: '', isError: false });

const WAITING: Partial<Record<VaultAction, string>> = {
  reveal: 'Confirm with your device to show this password…',
  copy: 'Confirm with your device to copy…',
  rename: 'Confirm with your device to update this saved account…',
  save: 'Confirm with your device to save…',
  'delete-many': 'Confirm with your device to delete the selected passwords…',
  delete: 'Confirm with your device to delete this saved password…',
  allow: 'Confirm with your device to allow saving…',
  checkup: 'Confirm with your device to check for reuse…',
  import: 'Importing from Chrome. Check for a macOS Keychain prompt…',
  'import-csv': 'Confirm with your device, then choose your Chrome password CSV…',
};

/** How passwords can be brought in: straight from Chrome where that works, else by a file. */
export function importWay(settings: VaultState['settings']): 'direct' | 'csv' | null {
  if (typeof settings === 'string') return null;
  if (settings.directChromeImportAvailable && settings.profiles.length > 0) return 'direct';
  return settings.csvImportAvailable ? 'csv' : null;
}

export function createVaultController(api: PasswordVaultApi) {
  const store = createObservableStore<VaultState>({
    view: 'passwords',
    load: 'loading',
    saved: [],
    excluded: [],
    settings: 'loading',
    search: '',
    selected: null,
    chosen: new Set(),
    pending: false,
    status: QUIET,
    revealed: null,
    editor: null,
    isImporting: false,
    importProfile: '',
    importSummary: '',
    reused: null,
  });
  const { patch, snapshot } = store;
  const secrets = createSecretsInView(store);

  // Asking the host

  const tell = (text: string, isError = false) => patch({ status: { text, isError } });

  async function call<Action extends VaultAction>(
    action: Action,
    input: PasswordVaultActions[Action]['input'] = {},
  ): Promise<VaultAnswer<PasswordVaultActions[Action]['result']>> {
    if (snapshot().pending) return { ok: false };
    patch({ pending: true });
    tell(WAITING[action] ?? '');
    const answer = await api.call(action, input).catch((): VaultAnswer<never> => ({ ok: false }));
    patch({ pending: false });
    if (answer.ok) tell('');
    else if (answer.canceled) tell('Canceled. No passwords changed.');
    else tell(answer.error || STORAGE_FAILED, true);
    return answer;
  }

  async function refresh(): Promise<void> {
    secrets.hide();
    const list = await call('list');
    if (!list.ok) {
      if (snapshot().load !== 'ready') patch({ load: 'failed' });
      return;
    }
    const saved = savedRecords(list.records);
    const keys = new Set(saved.map(({ key }) => key));
    const { selected, chosen } = snapshot();
    patch({
      load: 'ready',
      saved,
      excluded: excludedWebsites(list.records),
      selected: saved.find(({ key }) => key === selected?.key) ?? null,
      chosen: new Set([...chosen].filter((key) => keys.has(key))),
    });
    const settings = await call('settings');
    if (!settings.ok) return void patch({ settings: 'failed' });
    patch({ settings, importProfile: profileToImport(settings, snapshot()) });
  }

  /** Loads the records anew after a change: what is shown is always what the host has. */
  async function reload(text: string): Promise<void> {
    patch({ reused: null });
    await refresh();
    if (!snapshot().status.isError) tell(text);
  }

  // Finding an account

  function showView(view: VaultView): void {
    if (snapshot().pending) return;
    secrets.turnAway();
    patch({ view, status: QUIET });
  }

  function select(selected: SavedEntry | null): void {
    secrets.turnAway();
    patch({ selected });
  }

  function search(text: string): void {
    secrets.hide();
    const { saved, selected } = snapshot();
    patch({ search: text });
    if (selected && !matchingRecords(saved, text).includes(selected)) select(null);
  }

  function choose(keys: readonly string[], isChosen: boolean): void {
    secrets.hide();
    const chosen = new Set(snapshot().chosen);
    for (const key of keys)
      if (isChosen) chosen.add(key);
      else chosen.delete(key);
    patch({ chosen });
  }

  // The secrets of the selected account

  async function toggleReveal(): Promise<void> {
    const { selected, revealed } = snapshot();
    if (!selected) return;
    secrets.hide();
    if (revealed !== null) return;
    const isWanted = secrets.watch();
    const answer = await call('reveal', accountOf(selected));
    if (answer.ok && isWanted() && !document.hidden) secrets.reveal(answer.password);
  }

  async function copy(field: 'username' | 'password'): Promise<void> {
    const { selected } = snapshot();
    if (!selected || !(await call('copy', { ...accountOf(selected), field })).ok) return;
    const name = field === 'username' ? 'Username' : 'Password';
    tell(`${name} copied. Clipboard clears after 30 seconds unless changed.`);
  }

  // Adding and changing accounts

  function openEditor(mode: EditorMode): void {
    clearEditor();
    const { selected } = snapshot();
    const account = mode === 'add' ? null : selected;
    if (mode !== 'add' && !account) return;
    const { origin = '', username = '' } = account ?? {};
    patch({
      editor: {
        mode,
        origin,
        username,
        password: '',
        isPasswordShown: false,
        isGenerated: false,
        ...(account && { previousUsername: username }),
      },
    });
  }

  function clearEditor(): void {
    secrets.turnAway();
    patch({ editor: null, status: QUIET });
  }

  function edit(fields: Partial<VaultEditor>): void {
    const { editor } = snapshot();
    if (!editor) return;
    patch({ editor: { ...editor, ...fields } });
    if (fields.isPasswordShown) secrets.hideSoon();
  }

  async function generate(): Promise<void> {
    const isWanted = secrets.watch();
    const answer = await call('generate');
    if (answer.ok && isWanted()) edit({ password: answer.password, isGenerated: true });
  }

  async function save(): Promise<void> {
    const { editor } = snapshot();
    if (!editor) return;
    const { mode, origin, username, password, previousUsername } = editor;
    const account = { origin, username, ...(previousUsername !== undefined && { previousUsername }) };
    const answer = await (mode === 'account'
      ? call('rename', account)
      : call('save', { ...account, password }));
    if (!answer.ok) return;
    clearEditor();
    if (mode === 'add') search('');
    await reload(
      mode === 'account'
        ? 'Saved account updated. Password unchanged.'
        : `Password saved in ${BRAND_NAME}. The website password has not been changed.`,
    );
    const key = recordKey({ origin: URL.parse(origin)?.origin ?? origin, username });
    const found = snapshot().saved.find((entry) => entry.key === key);
    if (found) show(found);
  }

  function show(account: SavedEntry): void {
    patch({ view: 'passwords', search: '' });
    select(account);
  }

  // Deleting accounts

  async function deleteSelected(): Promise<void> {
    const { selected } = snapshot();
    secrets.hide();
    if (!selected || !(await call('delete', accountOf(selected))).ok) return;
    select(null);
    await reload(`Saved password deleted from ${BRAND_NAME}. Your website account is unchanged.`);
  }

  async function deleteChosen(): Promise<void> {
    const { saved, chosen } = snapshot();
    const records = saved.filter(({ key }) => chosen.has(key)).map(accountOf);
    const answer = await call('delete-many', { records });
    if (!answer.ok) return;
    patch({ chosen: new Set() });
    await reload(
      `${plural(answer.deleted, 'saved password')} deleted from ${BRAND_NAME}. Your website accounts are unchanged.`,
    );
  }

  // Reused passwords

  async function checkReuse(): Promise<void> {
    secrets.hide();
    const answer = await call('checkup');
    if (answer.ok) patch({ reused: answer.groups });
  }

  function reviewReused(account: VaultAccount): void {
    const key = recordKey(account);
    const found = snapshot().saved.find((entry) => entry.key === key);
    if (found) show(found);
    else tell('This account has changed. Check for reuse again.', true);
  }

  // Settings and import

  async function allowSaving({ origin }: ExcludedWebsite): Promise<void> {
    if ((await call('allow', { origin })).ok) await reload('Password saving is allowed for this website.');
  }

  async function setAutofill(enabled: boolean): Promise<void> {
    const { settings } = snapshot();
    if (typeof settings === 'string') return;
    patch({ settings: { ...settings, autofillEnabled: enabled } });
    const { ok } = await call('set-autofill', { enabled });
    if (!ok) patch({ settings });
    else tell(`Password saving and filling ${enabled ? 'enabled' : 'disabled'}.`);
  }

  async function importPasswords(): Promise<void> {
    const { settings, importProfile } = snapshot();
    const answer = await (importWay(settings) === 'direct'
      ? call('import', { profileId: importProfile })
      : call('import-csv'));
    if (!answer.ok) return;
    patch({ isImporting: false, search: '' });
    showView('passwords');
    await reload('');
    patch({ importSummary: importSummary(answer) });
  }

  // The page

  /** Hides what is in view. To see it again, the person has to confirm it anew. */
  function lock(): void {
    secrets.hide();
    api.call('lock').catch(() => {});
  }

  async function openPreferences(route: string): Promise<void> {
    if (snapshot().pending) return;
    clearEditor();
    await call('preferences', { route });
  }

  /** Follows what becomes of the page, until it goes. */
  function follow(window: Window): void {
    const { document } = window;
    window.addEventListener('blur', () => (snapshot().pending ? secrets.hide() : lock()));
    window.addEventListener('focus', secrets.showRevealed);
    document.addEventListener('visibilitychange', () => {
      if (!document.hidden) {
        // Passwords may have been saved or imported meanwhile.
        const { editor, pending } = snapshot();
        return void (editor || pending || refresh());
      }
      secrets.turnAway();
      lock();
    });
    window.addEventListener('pagehide', () => {
      lock();
      clearEditor();
      patch({ saved: [], selected: null });
    });
  }

  return Object.freeze({
    store,
    follow,
    refresh,
    showView,
    select,
    search,
    choose,
    toggleReveal,
    copy,
    openEditor,
    clearEditor,
    edit,
    generate,
    save,
    deleteSelected,
    deleteChosen,
    checkReuse,
    reviewReused,
    allowSaving,
    setAutofill,
    importPasswords,
    openPreferences,
    openImport: () => patch({ isImporting: true, status: QUIET, importSummary: '' }),
    closeImport: () => patch({ isImporting: false, status: QUIET }),
    chooseImportProfile: (importProfile: string) => patch({ importProfile }),
    dismissSummary: () => patch({ importSummary: '' }),
  });
}

export type VaultController = ReturnType<typeof createVaultController>;

const accountOf = ({ origin, username, draftId }: VaultAccount): VaultAccount => ({
  origin,
  username,
  ...(draftId !== undefined && { draftId }),
});

/** The profile whose passwords are offered for import: the chosen one, and before anything was chosen the first. */
function profileToImport(
  { profiles }: PasswordVaultSettings,
  { importProfile, settings: before }: VaultState,
): string {
  if (profiles.some(({ id }) => id === importProfile)) return importProfile;
  // In place of a chosen one that is gone, nobody wants another person's passwords.
  const isFirstList = typeof before === 'string' && importProfile === '';
  return isFirstList ? (profiles[0]?.id ?? '') : '';
}

function importSummary({
  imported,
  replaced,
  skipped,
  skippedSites,
  conflicts = 0,
}: PasswordVaultActions['import']['result']): string {
  return [
    `Imported ${plural(imported, 'password')}.`,
    replaced > 0 && `Replaced ${plural(replaced, 'matching account')}.`,
    conflicts > 0 && `Kept ${plural(conflicts, 'existing account')}.`,
    skippedEntries(skipped, skippedSites),
  ]
    .filter(Boolean)
    .join(' ');
}
