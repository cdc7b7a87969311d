// Carries out what the person does in the Password Manager.
import { BRAND_NAME } from '#shared/brand-config.ts';
import { isFilledText, isRecord, membersOf, textOf, type UnreadMembers } from '#shared/checks.ts';
import type { Done } from '#shared/contracts/area-contract.ts';
import type { PasswordImportAnswer } from '#shared/passwords/contract.ts';
import type {
  PasswordVaultActions,
  PasswordVaultEntry,
  PasswordVaultSettings,
  VaultAccount,
  VaultAction,
  VaultAnswer,
} from '#shared/passwords/vault.ts';
import { generatePassword } from '../generate-password.ts';
import type { AuthorizeOwner } from '../owner-check/authorization.ts';
import {
  findLogin,
  type GeneratedDraft,
  isSavedLogin,
  LONGEST_PASSWORD,
  LONGEST_USERNAME,
  MOST_RECORDS,
  normalizePasswordOrigin,
  type PasswordRecords,
  type SavedLogin,
  type WebsitePasswordRecord,
} from '../records.ts';
import { passwordCsv } from './password-csv.ts';

/** What pages may ask of it. `lock` and `preferences` are the page's own. */
export type ServiceAction = Exclude<VaultAction, 'lock' | 'preferences'>;
/** Always answers a record, and never fails. One action at a time. */
export type PasswordVaultService = (action: unknown, input?: unknown) => Promise<VaultAnswer>;

export interface PasswordVaultParts {
  readonly profileId: string;
  readonly records: PasswordRecords;
  /** Whether the page that this belongs to may still act. */
  readonly current: () => boolean;
  readonly authorize: AuthorizeOwner;
  /** True when the person wants to go on. */
  readonly confirm: (message: string, detail: string) => Promise<boolean>;
  readonly copy: (secret: string) => Promise<Done>;
  /** Has the person choose a new file, and writes the text into it. */
  readonly exportFile: (text: string, current: () => boolean) => Promise<VaultAnswer>;
  readonly settings: () => Promise<PasswordVaultSettings>;
  readonly setAutofill: (enabled: boolean) => VaultAnswer;
  readonly importChrome: (profileId: string, current: () => boolean) => Promise<PasswordImportAnswer>;
  readonly importCsv: (current: () => boolean) => Promise<PasswordImportAnswer>;
  readonly now?: () => number;
}

type Answers = {
  readonly [Action in ServiceAction]: (
    input: UnreadMembers<PasswordVaultActions[Action]['input']>,
  ) => Promise<VaultAnswer<PasswordVaultActions[Action]['result']>>;
};

/** For how long the owner need not confirm another reveal. */
const REVEAL_WINDOW_MS = 60_000;
const OPEN_ACTIONS: ReadonlySet<unknown> = new Set<ServiceAction>([
  'list',
  'settings',
  'set-autofill',
  'import-csv',
  'import',
  'generate',
]);

const REFUSED = Object.freeze({ ok: false });
const CANCELED = Object.freeze({ ok: false, canceled: true });
const refused = (error: string) => ({ ok: false, error }) as const;
const CHANGED = refused('The saved account changed. Review it and try again.');
const GONE = refused('This saved account is no longer available.');

export function createPasswordVaultService(parts: PasswordVaultParts): PasswordVaultService {
  const { profileId, records, current, confirm, now = Date.now } = parts;
  const read = () => records.read(profileId);
  let busy = false;
  let revealUntil = 0;

  async function call(action: unknown, input?: unknown): Promise<VaultAnswer> {
    if (!current()) {
      revealUntil = 0;
      return refused('This password page is no longer active. Reopen Password Manager from Preferences.');
    }
    if (busy) return refused('Finish the current password action first.');
    if (!isServiceAction(action)) return REFUSED;
    busy = true;
    try {
      if (!OPEN_ACTIONS.has(action) && !(await isOwner(action)))
        return refused('Authentication was canceled or unavailable. No changes were made.');
      return await answers[action](membersOf(input));
    } catch {
      return refused('Password storage is unavailable. Nothing was exported or confirmed saved. Try again.');
    } finally {
      busy = false;
    }
  }

  async function isOwner(action: ServiceAction): Promise<boolean> {
    if (action === 'reveal' && now() < revealUntil) return true;
    const confirmed = (await parts.authorize()) && current();
    if (!confirmed) revealUntil = 0;
    else if (action === 'reveal') revealUntil = now() + REVEAL_WINDOW_MS;
    return confirmed;
  }

  const stillCurrent = <Result extends VaultAnswer>(answer: Result) => (current() ? answer : REFUSED);
  const isConfirmed = async (message: string, detail: string) =>
    (await confirm(message, detail)) && current();

  /**
   * Changes the saved passwords. `update` gets the latest list and gives the next one, or the refusal that
   * leaves it as it is.
   */
  async function change(
    update: (list: readonly WebsitePasswordRecord[]) => readonly WebsitePasswordRecord[] | VaultAnswer<never>,
  ): Promise<VaultAnswer> {
    let answer: VaultAnswer = REFUSED;
    await records.change(profileId, (list) => {
      if (!current()) return list;
      const next = update(list);
      if (!isList(next)) {
        answer = next;
        return list;
      }
      answer = { ok: true };
      return next;
    });
    return answer;
  }

  const answers: Answers = {
    list: async () => stillCurrent({ ok: true, records: (await read()).map(entryOf) }),
    settings: async () => stillCurrent({ ok: true, ...(await parts.settings()) }),
    'set-autofill': async ({ enabled }) =>
      typeof enabled === 'boolean' ? parts.setAutofill(enabled) : REFUSED,
    'import-csv': () => parts.importCsv(current),
    import: ({ profileId: source }) => parts.importChrome(textOf(source), current),
    generate: async () => ({ ok: true, password: generatePassword() }),

    async reveal(input) {
      const account = accountOf(input);
      if (!account) return INVALID;
      const password = (await read()).find(isOf(account))?.password;
      return password && current() ? { ok: true, password } : GONE;
    },

    async copy(input) {
      const account = accountOf(input);
      if (!account) return INVALID;
      const found = (await read()).find(isOf(account));
      if (!found || !current()) return GONE;
      return (await parts.copy(input.field === 'username' ? found.username : found.password)).ok
        ? { ok: true }
        : REFUSED;
    },

    async save(input) {
      const account = accountOf(input);
      if (!account) return INVALID;
      const { password, previousUsername } = input;
      if (typeof password !== 'string' || password === '' || password.length > LONGEST_PASSWORD)
        return refused('Enter a password of at most 2,048 characters.');
      if (account.draftId) return UNCONFIRMED_DRAFT;
      if (previousUsername !== undefined)
        return edit(account, previousUsername, 'Update saved password?', password);

      const { origin, username } = account;
      const replaced = findLogin(await read(), origin, username);
      if (replaced && !(await isConfirmed('Replace saved password?', describe(account)))) return CANCELED;
      return change((list) => {
        if (!isSame(findLogin(list, origin, username), replaced)) return CHANGED;
        const others = replaced ? list.filter((record) => !isOf(account)(record)) : list;
        if (others.length >= MOST_RECORDS) return refused('This profile has reached its password limit.');
        const updatedAt = now();
        const createdAt = replaced?.createdAt ?? updatedAt;
        return [...others, { ...replaced, origin, username, password, createdAt, updatedAt }];
      });
    },

    async rename(input) {
      const account = accountOf(input);
      if (!account) return INVALID;
      if (account.draftId) return UNCONFIRMED_DRAFT;
      return edit(account, input.previousUsername, 'Update saved account?');
    },

    async delete(input) {
      const account = accountOf(input);
      if (!account) return INVALID;
      if (!(await isConfirmed('Delete password?', describe(account)))) return CANCELED;
      return change((list) => list.filter((record) => !isOf(account)(record)));
    },

    async 'delete-many'({ records: given }) {
      if (!Array.isArray(given) || given.length === 0 || given.length > MOST_RECORDS)
        return refused('Select saved passwords to delete.');
      const selected = given.map(selectedAccount);
      if (selected.includes(undefined))
        return refused('The selection is invalid. Select your passwords again.');
      const keys = new Set(selected.flatMap((account) => (account ? [keyOf(account)] : [])));
      const question = `Delete ${keys.size} saved password${keys.size === 1 ? '' : 's'}?`;
      const detail = `These passwords will be removed from ${BRAND_NAME} on this device. Your website accounts will stay unchanged.`;
      if (!(await isConfirmed(question, detail))) return CANCELED;
      let deleted = 0;
      const answer = await change((list) => {
        const kept = list.filter((record) => 'neverSave' in record || !keys.has(keyOf(record)));
        deleted = list.length - kept.length;
        return kept;
      });
      return answer.ok ? { ok: true, deleted } : answer;
    },

    async allow({ origin: given }) {
      const origin = normalizePasswordOrigin(given);
      if (!origin) return INVALID;
      return change((list) => list.filter((record) => !('neverSave' in record) || record.origin !== origin));
    },

    async 'reset-exceptions'() {
      const detail = 'You may be offered password saving on these sites again.';
      if (!(await isConfirmed('Allow saving on all declined sites?', detail))) return CANCELED;
      return change((list) => list.filter((record) => !('neverSave' in record)));
    },

    async export() {
      const detail =
        'This creates an unencrypted CSV. Anyone with the file can read your passwords. Keep it safe and delete it when finished.';
      if (!(await isConfirmed('Export passwords?', detail))) return CANCELED;
      const logins = (await read()).filter(isSavedLogin);
      return current() ? parts.exportFile(passwordCsv(logins), current) : REFUSED;
    },

    async checkup() {
      const byPassword = Map.groupBy((await read()).filter(isSavedLogin), ({ password }) => password);
      const groups = [...byPassword.values()]
        .filter((group) => group.length > 1)
        .map((group) => group.map(({ origin, username }) => ({ origin, username })));
      return stillCurrent({ ok: true, groups });
    },
  };

  /** Gives a saved login another username or password, and never erases another login unasked. */
  async function edit(
    account: VaultAccount,
    previousUsername: unknown,
    question: string,
    password?: string,
  ): Promise<VaultAnswer> {
    if (typeof previousUsername !== 'string' || previousUsername.length > LONGEST_USERNAME) return REFUSED;
    const { origin, username } = account;
    const previousAccount = { origin, username: previousUsername };
    if (!(await isConfirmed(question, describe(previousAccount)))) return CANCELED;

    const list = await read();
    const previous = findLogin(list, origin, previousUsername);
    const target = findLogin(list, origin, username);
    if (!previous) return current() ? REFUSED : CANCELED;
    const replacesOther = target !== undefined && username !== previousUsername;
    if (replacesOther && !(await isConfirmed('Replace another saved account?', describe(account))))
      return CANCELED;

    return change((latest) => {
      const isUnchanged =
        isSame(findLogin(latest, origin, previousUsername), previous) &&
        isSame(findLogin(latest, origin, username), target);
      if (!isUnchanged) return CHANGED;
      const others = latest.filter(
        (record) => !isOf(previousAccount)(record) && !isOf({ origin, username })(record),
      );
      return [
        ...others,
        { ...previous, username, password: password ?? previous.password, updatedAt: now() },
      ];
    });
  }

  return call;

  function isServiceAction(action: unknown): action is ServiceAction {
    return typeof action === 'string' && Object.hasOwn(answers, action);
  }
}

const INVALID = refused('Enter an HTTPS website and username.');
const UNCONFIRMED_DRAFT = refused('Use the website save offer to confirm a generated password.');

function entryOf(record: WebsitePasswordRecord): PasswordVaultEntry {
  const { origin } = record;
  if ('neverSave' in record) return { origin, neverSave: true };
  const { username } = record;
  if (!('generatedDraft' in record)) return { origin, username, neverSave: false };
  return { origin, username, neverSave: false, generatedDraft: true, draftId: record.draftId };
}

/** The account that the page names. Undefined when it names none. */
function accountOf({
  origin: address,
  username,
  draftId,
}: UnreadMembers<VaultAccount>): VaultAccount | undefined {
  const origin = normalizePasswordOrigin(address);
  const name = textOf(username);
  if (!origin || name === '' || name.length > LONGEST_USERNAME) return undefined;
  return { origin, username: name, ...(draftId !== undefined && { draftId: textOf(draftId) }) };
}

/** One of several accounts to be deleted, exactly as it was listed. */
function selectedAccount(entry: unknown): VaultAccount | undefined {
  if (!isRecord(entry)) return undefined;
  const { origin, username, draftId, generatedDraft } = entry;
  const isDraft = generatedDraft === true || draftId !== undefined;
  const isAccount =
    normalizePasswordOrigin(origin) === origin &&
    typeof username === 'string' &&
    username !== '' &&
    username.length <= LONGEST_USERNAME;
  if (!isAccount || (isDraft && !isFilledText(draftId))) return undefined;
  return { origin: textOf(origin), username, ...(isDraft && { draftId: textOf(draftId) }) };
}

function isOf(account: VaultAccount) {
  return (record: WebsitePasswordRecord): record is SavedLogin | GeneratedDraft =>
    !('neverSave' in record) && keyOf(record) === keyOf(account);
}

const keyOf = ({ origin, username, draftId }: VaultAccount) => JSON.stringify([origin, username, draftId]);

const describe = ({ origin, username }: VaultAccount) => `${username} · ${origin}`;

/** Whether nobody has touched the record since the person was asked about it. */
const isSame = (latest: SavedLogin | undefined, asked: SavedLogin | undefined) =>
  JSON.stringify(latest) === JSON.stringify(asked);

const isList = (value: unknown): value is readonly WebsitePasswordRecord[] => Array.isArray(value);
