// Keeps the password of a sign-in for a moment, and offers to save it once the sign-in has visibly worked.
import { isFilledText, membersOf, type Unread } from '#shared/checks.ts';
import type { PageView } from '#shell/types/index.ts';
import type { Flows } from './flows.ts';
import {
  type CurrentDocument,
  type GetPageOwner,
  isDocumentId,
  type PageDocuments,
  REMEMBERED_MS,
} from './page-documents.ts';
import type { PasswordMessages } from './pages/password-manager.in-page.ts';
import { isPasswordText, type PasswordPrompt } from './prompt/password-prompt.ts';
import {
  findLogin,
  isNeverSaved,
  isSavedLogin,
  LONGEST_USERNAME,
  MOST_RECORDS,
  type PasswordRecords,
  type WebsitePasswordRecord,
} from './records.ts';

/** A sign-in that may be offered to be saved. It never lies in a file. */
interface PendingPasswordSave {
  readonly origin: string;
  readonly profileId: string;
  readonly username: string;
  readonly documentId: string;
  readonly attemptId: string;
  readonly expiresAt: number;
  readonly timer: NodeJS.Timeout;
  /** Undefined when there is nothing to save after all. */
  readonly sealed: Promise<Uint8Array | undefined>;
  /** The page that came after it is there, and is no error. */
  committed: boolean;
  /** It has neither sign-in fields nor alerts. */
  looksSignedIn: boolean;
  offered: boolean;
}

/** The records that stay, and the one that is added to them. */
type Update = (list: readonly WebsitePasswordRecord[]) => {
  readonly kept: readonly WebsitePasswordRecord[];
  readonly record: WebsitePasswordRecord;
};

const TEXTS = {
  notSealed:
    'Couldn’t protect this password with device storage. Nothing was saved. Unlock storage and try again.',
  notUnsealed:
    'Couldn’t unlock the pending password. Unlock device storage and use the password button to try again.',
  notSaved: 'Couldn’t save this password. Check that OS-protected storage is available, then try again.',
};

export function createPasswordSaving(parts: {
  readonly documents: PageDocuments;
  readonly flows: Flows;
  readonly ownerOf: GetPageOwner;
  readonly records: PasswordRecords;
  readonly prompt: PasswordPrompt;
  readonly seal: (text: string) => Promise<Uint8Array>;
  readonly unseal: (sealed: Uint8Array) => Promise<string>;
  readonly now: () => number;
  /** Whether the page has a sign-in that could be saved. */
  readonly onWaiting: (page: PageView, isWaiting: boolean) => void;
}) {
  const { documents, flows, ownerOf, records, prompt, now } = parts;
  const pending = new Map<PageView, PendingPasswordSave>();
  /** Whether what each page is loading has come, and is no error. */
  const arrivals = new WeakMap<PageView, boolean>();

  function forget(page: PageView, only = pending.get(page)): void {
    if (!only || pending.get(page) !== only) return;
    clearTimeout(only.timer);
    pending.delete(page);
    parts.onWaiting(page, false);
  }

  async function capture({ page, document, owner }: CurrentDocument, message: unknown): Promise<void> {
    const { attemptId, password, username: given } = membersOf(message as Unread<PasswordMessages['save']>);
    if (!owner.active || !isDocumentId(attemptId) || !isPasswordText(password)) return;
    document.attemptId = attemptId;
    forget(page);
    const username = isFilledText(given) ? given : documents.rememberedUsername(document);
    if (username.length > LONGEST_USERNAME) return;

    const { origin, profileId } = owner;
    const isNewest = flows.begin('save', page);
    async function sealUnlessKnown(): Promise<Uint8Array | undefined> {
      const stored = await records.read(profileId);
      const isKnown = findLogin(stored, origin, username)?.password === password;
      return isKnown || isNeverSaved(stored, origin) ? undefined : parts.seal(password as string);
    }
    // It is there at once: the next page may come while the password is still being sealed.
    const save: PendingPasswordSave = {
      origin,
      profileId,
      username,
      documentId: document.id,
      attemptId,
      expiresAt: now() + REMEMBERED_MS,
      timer: setTimeout(() => forget(page, save), REMEMBERED_MS).unref(),
      sealed: sealUnlessKnown(),
      // What a form sends may arrive after the page that it has led to.
      committed: document.leaving && arrivals.get(page) === true,
      looksSignedIn: false,
      offered: false,
    };
    pending.set(page, save);
    try {
      if (!(await save.sealed)) forget(page, save);
      else if (pending.get(page) === save) parts.onWaiting(page, true);
    } catch {
      forget(page, save);
      if (isNewest()) void prompt.show(page, { kind: 'error', origin, message: TEXTS.notSealed });
    }
  }

  /** Whether the page may still ask about the sign-in. It may show another site by now. */
  function mayAsk(page: PageView, { profileId }: PendingPasswordSave): boolean {
    const owner = ownerOf(page);
    return owner?.profileId === profileId && owner.enabled && owner.secure && !owner.incognito;
  }

  /** Asks about the page's last sign-in again. False when there is none to ask about. */
  async function reopen(page: PageView): Promise<boolean> {
    const save = pending.get(page);
    if (!save || save.expiresAt <= now() || !mayAsk(page, save) || !ownerOf(page)?.active) {
      forget(page);
      return false;
    }
    const isUnchanged = flows.watch();
    try {
      const sealed = await save.sealed;
      const password = sealed && (await parts.unseal(sealed));
      if (password === undefined || !isUnchanged() || pending.get(page) !== save || !mayAsk(page, save))
        return false;
      void ask(page, save, password);
    } catch {
      const { origin } = save;
      if (isUnchanged()) void prompt.show(page, { kind: 'error', origin, message: TEXTS.notUnsealed });
    }
    return true;
  }

  async function ask(page: PageView, save: PendingPasswordSave, captured: string): Promise<void> {
    const isNewest = flows.begin('save', page);
    const isCurrent = () => isNewest() && mayAsk(page, save);
    try {
      const update = await decide(page, save, captured, isCurrent);
      if (!update || !isCurrent()) return;
      await records.change(save.profileId, (list) => {
        if (!isCurrent()) return list;
        const { kept, record } = update(list);
        if (kept.length >= MOST_RECORDS) throw new Error('No more passwords can be saved.');
        return [...kept, record];
      });
      if (isCurrent()) forget(page, save);
    } catch {
      const { origin } = save;
      if (isNewest()) await prompt.show(page, { kind: 'error', origin, message: TEXTS.notSaved });
    }
  }

  /** Does with the sign-in what the person wants. Nothing when they leave it for later. */
  async function decide(
    page: PageView,
    { origin, profileId, username: proposed }: PendingPasswordSave,
    captured: string,
    isCurrent: () => boolean,
  ): Promise<Update | undefined> {
    const stored = await records.read(profileId);
    const existing = findLogin(stored, origin, proposed);
    if (!isCurrent() || existing?.password === captured || isNeverSaved(stored, origin)) return undefined;
    const secrets = { getSecret: () => captured };
    const kind = existing ? 'update' : 'save';
    const answer = await prompt.show(page, { kind, origin, username: proposed }, secrets);
    if (answer === 'never') {
      return (list) => ({
        kept: list.filter((record) => record.origin !== origin || !('neverSave' in record)),
        record: { origin, neverSave: true },
      });
    }
    const edited = membersOf(answer);
    if (answer !== 'save' && edited.action !== 'save') return undefined;
    const { username = proposed, password = captured } = edited;
    if (!isFilledText(username, LONGEST_USERNAME) || !isPasswordText(password)) return undefined;

    const target = findLogin(await records.read(profileId), origin, username);
    if (!isCurrent() || !ownerOf(page)?.active) return undefined;
    const isOther = username !== existing?.username || target?.password !== existing.password;
    if (target && isOther) {
      const question = { kind: 'update', origin, username, confirmReplacement: true } as const;
      if ((await prompt.show(page, question, secrets)) !== 'save') return undefined;
    }
    const isReplaced = (record: WebsitePasswordRecord) =>
      record.origin === origin &&
      !('neverSave' in record) &&
      (isSavedLogin(record) ? record.username === username : record.password === captured);
    return (list) => {
      // Only what the person agreed to is replaced.
      if (findLogin(list, origin, username)?.password !== target?.password)
        throw new Error('The account changed.');
      const createdAt = target?.createdAt ?? now();
      return {
        kept: list.filter((record) => !isReplaced(record)),
        record: { ...target, origin, username, password, createdAt, updatedAt: now() },
      };
    };
  }

  /**
   * Notes how a page looks that was loaded after a sign-in: one without sign-in fields or alerts shows that
   * it worked.
   */
  async function loaded(
    { page, document, owner }: CurrentDocument,
    message: unknown,
  ): Promise<{ awaitsResult: boolean }> {
    const save = pending.get(page);
    if (!save || save.profileId !== owner.profileId || save.documentId === document.id)
      return { awaitsResult: false };
    const { rejected, hasCredentialControls, hasAlerts } = membersOf(
      message as Unread<PasswordMessages['loaded']>,
    );
    save.looksSignedIn = hasCredentialControls === false && hasAlerts === false;
    if (rejected === true) drop(page);
    else if (owner.active) await offerOnceWorked(page, save);
    return { awaitsResult: pending.has(page) };
  }

  /**
   * Offers to save a login once the sign-in has worked. The page may tell how it looks before the host hears
   * that it has come.
   */
  async function offerOnceWorked(page: PageView, save: PendingPasswordSave): Promise<void> {
    const hasWorked = save.committed && save.looksSignedIn;
    if (!hasWorked || save.offered) return;
    save.offered = true;
    await reopen(page);
  }

  function rejectAttempt({ page, document }: CurrentDocument, message: unknown): void {
    const { attemptId } = membersOf(message as Unread<PasswordMessages['reject']>);
    const active = document.attemptId ?? pending.get(page)?.attemptId;
    if (attemptId === undefined || attemptId === active) drop(page);
  }

  function drop(page: PageView): void {
    forget(page);
    flows.end({ page, kind: 'save' });
  }

  function committed(page: PageView, isSuccess: boolean): void {
    arrivals.set(page, isSuccess);
    const save = pending.get(page);
    if (!save) return;
    save.committed = isSuccess;
    if (ownerOf(page)?.active) void offerOnceWorked(page, save);
  }

  return Object.freeze({
    capture,
    reopen,
    loaded,
    rejectAttempt,
    committed,
    forget: (page: PageView) => forget(page),
    clear() {
      for (const page of [...pending.keys()]) forget(page);
    },
  });
}
