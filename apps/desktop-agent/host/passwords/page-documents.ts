// Which document of which page a message comes from, and what the host knows of it. Pages are believed nothing.
import { isOneOf, matches, membersOf } from '#shared/checks.ts';
import type { Frame, PageView, Sender } from '#shell/types/index.ts';
import { LONGEST_USERNAME, normalizePasswordOrigin } from './records.ts';

/** A website's page as it is at this moment. */
export interface PasswordPageOwner {
  readonly origin: string;
  readonly profileId: string;
  readonly incognito: boolean;
  /** Saving and filling are on. */
  readonly enabled: boolean;
  readonly autoSignIn: boolean;
  /** The person may be asked whether they want it. */
  readonly offerSetup: boolean;
  /** Saved passwords can be read and written. */
  readonly secure: boolean;
  /** In front of the person. */
  readonly active: boolean;
}

/** The website's page that a view shows. Undefined for a page that is no website's, or none over HTTPS. */
export type GetPageOwner = (page: PageView) => PasswordPageOwner | undefined;

/** The document that a page's script last announced. */
export interface PasswordPageDocument {
  readonly id: string;
  readonly frame: Frame;
  readonly origin: string;
  readonly profileId: string;
  /** Somewhere else is being loaded in its place. */
  leaving: boolean;
  username: string;
  usernameAt: number;
  lastOffer: number;
  introduced: boolean;
  autoLoginAttempted: boolean;
  loginApproval?:
    | { readonly fieldId: string; readonly isCurrent: () => boolean; readonly expiresAt: number }
    | undefined;
  attemptId?: string;
}

/** A message of the document that a page shows now. */
export interface CurrentDocument {
  readonly page: PageView;
  readonly owner: PasswordPageOwner;
  readonly document: PasswordPageDocument;
}

/** How long a username or a password counts that was entered on an earlier page. */
export const REMEMBERED_MS = 120_000;

const DOCUMENT_ID = /^[\w-]{16,80}$/;
export const isDocumentId = (value: unknown): value is string => matches(value, DOCUMENT_ID);
export const isFieldId = (value: unknown): value is string => matches(value, /^[\w-]{1,80}$/);

export function createPageDocuments(ownerOf: GetPageOwner, now: () => number) {
  const documents = new Map<PageView, PasswordPageDocument>();

  /** The owner of a main frame's message, when the document that sent it is still the page's. */
  function senderOwner({ view, frame, origin }: Sender, claimed: unknown): PasswordPageOwner | undefined {
    const owner = ownerOf(view);
    if (!owner || owner.incognito || frame !== view.mainFrame) return undefined;
    return isOneOf(claimed, [owner.origin]) && normalizePasswordOrigin(origin) === owner.origin
      ? owner
      : undefined;
  }

  function configure(sender: Sender, message: unknown): PasswordPageOwner | undefined {
    const { origin, documentId: id } = membersOf(message);
    const owner = senderOwner(sender, origin);
    const { view: page, frame } = sender;
    if (!owner || !isDocumentId(id) || !(owner.enabled ? owner.secure : owner.offerSetup)) {
      documents.delete(page);
      return undefined;
    }
    const known = documents.get(page);
    const isSameSite = known?.origin === owner.origin && known.profileId === owner.profileId;
    if (isSameSite && known.id === id && known.frame === frame && !known.leaving) return owner;
    documents.set(page, {
      id,
      frame,
      origin: owner.origin,
      profileId: owner.profileId,
      leaving: false,
      // A sign-in may ask for the username on one page and for the password on the next.
      username: isSameSite ? rememberedUsername(known) : '',
      usernameAt: known?.usernameAt ?? 0,
      lastOffer: 0,
      introduced: false,
      autoLoginAttempted: false,
    });
    return owner;
  }

  /**
   * Undefined unless the page's present document sent it. What a form sends may arrive when the next page is already
   * being asked for, so `mayLeave` admits the document until then.
   */
  function current(
    sender: Sender,
    message: unknown,
    { mayLeave = false, mayBeDisabled = false } = {},
  ): CurrentDocument | undefined {
    const { origin, documentId } = membersOf(message);
    const owner = senderOwner(sender, origin);
    const document = documents.get(sender.view);
    if (!owner || !document || document.id !== documentId || document.frame !== sender.frame)
      return undefined;
    if (document.leaving && !mayLeave) return undefined;
    if (document.origin !== owner.origin || document.profileId !== owner.profileId) return undefined;
    return mayBeDisabled || (owner.enabled && owner.secure)
      ? { page: sender.view, owner, document }
      : undefined;
  }

  function rememberUsername(document: PasswordPageDocument, username: unknown): void {
    if (typeof username !== 'string' || username.length > LONGEST_USERNAME) return;
    document.username = username;
    document.usernameAt = now();
  }

  const rememberedUsername = ({ username, usernameAt }: PasswordPageDocument) =>
    now() - usernameAt < REMEMBERED_MS ? username : '';

  return Object.freeze({
    configure,
    current,
    rememberUsername,
    rememberedUsername,
    /** Whether it is still the document that the page shows. */
    isBound: (page: PageView, document: PasswordPageDocument) =>
      documents.get(page) === document && !document.leaving,
    leaving(page: PageView) {
      const document = documents.get(page);
      if (document) document.leaving = true;
    },
    forget: (page: PageView) => void documents.delete(page),
    clear: () => documents.clear(),
  });
}

export type PageDocuments = ReturnType<typeof createPageDocuments>;
