import type { Ok } from '#shared/contracts/area-contract.ts';
import type { PasswordManagerUnavailable } from '#shared/passwords/contract.ts';
import type { PageView } from '#shell/types/index.ts';
import type { PasswordManagerRelease } from './availability.ts';
import type { AuthorizeOwner } from './owner-check/authorization.ts';
import type { PasswordRecords } from './records.ts';

export { PASSWORD_MANAGER_UNAVAILABLE, passwordImportStatus } from './availability.ts';
export type { AuthorizeOwner, OwnerRequest } from './owner-check/authorization.ts';
export { isShown } from './pages/is-shown.in-page.ts';
export { createPageCard, type PageCard, writePageCard } from './prompt/page-card.ts';
export { passwordPromptPosition, placeOf } from './prompt/prompt-bounds.ts';
export {
  findLogin,
  type GeneratedDraft,
  isNeverSaved,
  isSavedLogin,
  LONGEST_PASSWORD,
  LONGEST_USERNAME,
  MOST_RECORDS,
  type NeverSaveMarker,
  normalizePasswordOrigin,
  type PasswordRecords,
  type SavedLogin,
  type WebsitePasswordRecord,
} from './records.ts';

export { PASSWORD_MANAGER_PATH, PASSWORD_MANAGER_VIEW } from './vault/vault-page.ts';

/** The profile's saved passwords. */
export interface Passwords {
  /** Whether this build has a Password Manager at all. */
  readonly release: PasswordManagerRelease;
  readonly records: PasswordRecords;
  /** Whether the saved passwords can be read and written now. */
  passwordStorageAvailable(): boolean;
  /** Has the owner of the device prove that it is them, before a secret is shown, filled or changed. */
  readonly authorizeWebsitePassword: AuthorizeOwner;
  /** Whether the person is just being offered a login or a password in this page. */
  isOfferingIn(page: PageView): boolean;
  /** Whether they have gone there with the keyboard, and are choosing. */
  isChoosingIn(page: PageView): boolean;
  /** The person types a password into the page, or a frame of it: an earlier one is no longer offered to be saved. */
  passwordTyped(page: PageView): void;
  /** Turns saving and filling on or off. */
  setWebsitePasswordPreference(enabled: boolean): Ok<{ enabled: boolean }> | PasswordManagerUnavailable;
  /** The person has changed what may happen in websites: what is under way ends, and every page sets itself up again. */
  settingsChanged(): void;
}
