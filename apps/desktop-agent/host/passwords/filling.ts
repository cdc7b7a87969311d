// Offers saved logins and generated passwords at a field, and gives the page the one that the person chose.
import { randomUUID } from 'node:crypto';

import { isFilledText, isIntegerWithin, membersOf, type Unread } from '#shared/checks.ts';
import type { Bounds, Frame, PageView } from '#shell/types/index.ts';
import type { Flows } from './flows.ts';
import { generatePassword } from './generate-password.ts';
import type { AuthorizeOwner } from './owner-check/authorization.ts';
import { type CurrentDocument, type GetPageOwner, isFieldId, type PageDocuments } from './page-documents.ts';
import type { PasswordFill, PasswordMessages } from './pages/password-manager.in-page.ts';
import type { PasswordPrompt } from './prompt/password-prompt.ts';
import {
  findLogin,
  type GeneratedDraft,
  isNeverSaved,
  isSavedLogin,
  LONGEST_USERNAME,
  MOST_RECORDS,
  type PasswordRecords,
} from './records.ts';

const OFFER_PAUSE_MS = 500;
const MOST_OFFERED = 20;
const APPROVAL_MS = 15_000;

const TEXTS = {
  refused:
    'Authentication was canceled or unavailable. Your password was not filled. Choose the account again to retry.',
  draftNotSaved: 'Couldn’t save the generated password. Nothing was filled. Check storage and try again.',
};

export function createPasswordFilling(parts: {
  readonly documents: PageDocuments;
  readonly flows: Flows;
  readonly ownerOf: GetPageOwner;
  readonly records: PasswordRecords;
  readonly prompt: PasswordPrompt;
  readonly authorize: AuthorizeOwner;
  /** A sign-in begins in this page. */
  readonly onAuthentication: (page: PageView, frame: Frame) => void;
  readonly now: () => number;
}) {
  const { documents, flows, ownerOf, records, prompt, authorize, now } = parts;

  async function offer(asking: CurrentDocument, message: unknown): Promise<PasswordFill | undefined> {
    const { page, document, owner } = asking;
    const { fieldId, fieldKind, automatic, allowLogin, hasPasswordField, anchor, username } = membersOf(
      message as Unread<PasswordMessages['find']>,
    );
    if (!owner.active || !isFieldId(fieldId)) return undefined;
    if (automatic === true) {
      const isPossible = owner.autoSignIn && allowLogin === true && fieldKind === 'password';
      if (!isPossible || document.autoLoginAttempted) return undefined;
      document.autoLoginAttempted = true;
    }
    if (now() - document.lastOffer < OFFER_PAUSE_MS) return undefined;
    document.lastOffer = now();

    const isNewest = flows.begin('fill', page);
    const isCurrent = () => {
      const present = ownerOf(page);
      const isSame = present?.origin === owner.origin && present.profileId === owner.profileId;
      return isNewest() && documents.isBound(page, document) && isSame && present.active && present.enabled;
    };
    const stored = await records.read(owner.profileId);
    if (!isCurrent()) return undefined;
    if (fieldKind === 'new-password') {
      const proposed = typeof username === 'string' ? username.slice(0, LONGEST_USERNAME) : document.username;
      return isNeverSaved(stored, owner.origin) ? undefined : generate(asking, proposed, isCurrent);
    }

    const known = fieldKind === 'username' ? '' : documents.rememberedUsername(document);
    const accounts = stored
      .filter(isSavedLogin)
      .filter((login) => login.origin === owner.origin && login.username && login.password);
    const exact = known ? accounts.filter((login) => login.username === known) : accounts;
    if (automatic === true && exact.length === 0) return undefined;
    const usernames = (exact.length > 0 ? exact : accounts).map((login) => login.username);
    if (usernames.length === 0) return undefined;

    const usernameOnly = fieldKind === 'username' && hasPasswordField !== true;
    const maySignIn = owner.autoSignIn && allowLogin === true && !usernameOnly;
    const answer =
      automatic === true && usernames.length === 1
        ? ({ action: 'login', index: 0 } as const)
        : await prompt.show(page, {
            kind: 'fill',
            origin: owner.origin,
            usernames: usernames.slice(0, MOST_OFFERED),
            usernameOnly,
            allowLogin: maySignIn,
            ...(anchor ? { anchor: boundsFrom(anchor) } : {}),
          });
    const signsIn = maySignIn && membersOf(answer).action === 'login';
    const index = signsIn ? membersOf(answer).index : answer;
    if (!isCurrent() || !isIntegerWithin(index, 0, Math.min(MOST_OFFERED, usernames.length) - 1))
      return undefined;

    // The system's question takes the keyboard, and the page gets it back.
    await page.focus();
    const isOwner = await authorize({ kind: signsIn ? 'login' : 'fill', origin: owner.origin });
    if (!isCurrent()) return undefined;
    await page.focus();
    if (!isOwner) {
      void prompt.show(page, { kind: 'error', origin: owner.origin, message: TEXTS.refused });
      return undefined;
    }
    const login = findLogin(await records.read(owner.profileId), owner.origin, usernames[index] ?? '');
    if (!login || !isCurrent()) return undefined;

    parts.onAuthentication(page, document.frame);
    documents.rememberUsername(document, login.username);
    if (signsIn) document.loginApproval = { fieldId, isCurrent, expiresAt: now() + APPROVAL_MS };
    return {
      username: login.username,
      ...(!usernameOnly && { password: login.password }),
      ...(signsIn && { submit: true }),
    };
  }

  /**
   * Fills in a generated password. The page gets it only when it is kept, so that no account is ever locked with a lost
   * one.
   */
  async function generate(
    { page, owner: { origin, profileId } }: CurrentDocument,
    proposed: string,
    isCurrent: () => boolean,
  ): Promise<PasswordFill | undefined> {
    const answer = membersOf(await prompt.show(page, { kind: 'generate', origin, username: proposed }));
    const { action, username } = answer;
    if (action !== 'save' || !isFilledText(username, LONGEST_USERNAME) || !isCurrent()) return undefined;
    const draft: GeneratedDraft = {
      origin,
      username,
      password: generatePassword(),
      draftId: randomUUID(),
      generatedDraft: true,
      createdAt: now(),
    };
    try {
      await records.change(profileId, (list) => {
        if (!isCurrent() || isNeverSaved(list, origin) || list.length >= MOST_RECORDS)
          throw new Error('The generated password can’t be kept.');
        return [...list, draft];
      });
    } catch {
      if (isCurrent()) void prompt.show(page, { kind: 'error', origin, message: TEXTS.draftNotSaved });
      return undefined;
    }
    return isCurrent() ? { username, password: draft.password, generated: true } : undefined;
  }

  /** Whether a page may send a login that was filled in: once, and soon after. */
  function confirmLogin({ document, owner }: CurrentDocument, message: unknown): { allowed: boolean } {
    const approval = document.loginApproval;
    if (
      !approval ||
      approval.fieldId !== membersOf(message as Unread<PasswordMessages['confirm-login']>).fieldId
    )
      return { allowed: false };
    document.loginApproval = undefined;
    return {
      allowed: owner.active && owner.autoSignIn && approval.isCurrent() && now() < approval.expiresAt,
    };
  }

  return Object.freeze({ offer, confirmLogin });
}

/** The field's place in the page's own word: whoever uses it looks whether it can be true. */
function boundsFrom(value: unknown): Bounds {
  const { x, y, width, height } = membersOf(value);
  const measure = (given: unknown) => (typeof given === 'number' ? given : Number.NaN);
  return { x: measure(x), y: measure(y), width: measure(width), height: measure(height) };
}
