import type { Ok } from '#shared/contracts/area-contract.ts';
import type { PasswordManagerUnavailable } from '#shared/passwords/contract.ts';
import type { PasswordManagerRelease } from './availability.ts';
import type { AuthorizeOwner } from './owner-check/authorization.ts';
import type { PasswordRecords } from './records.ts';

export { PASSWORD_MANAGER_UNAVAILABLE, passwordImportStatus } from './availability.ts';
export type { AuthorizeOwner, OwnerRequest } from './owner-check/authorization.ts';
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

/** The profile's saved passwords. */
export interface Passwords {
  /** Whether this build has a Password Manager at all. */
  readonly release: PasswordManagerRelease;
  readonly records: PasswordRecords;
  /** Whether the saved passwords can be read and written now. */
  passwordStorageAvailable(): boolean;
  /** Has the owner of the device prove that it is them, before a secret is shown, filled or changed. */
  readonly authorizeWebsitePassword: AuthorizeOwner;
  /** Turns saving and filling on or off. */
  setWebsitePasswordPreference(enabled: boolean): Ok<{ enabled: boolean }> | PasswordManagerUnavailable;
  /** The person has changed what may happen in websites: what is under way ends, and every page sets itself up again. */
  settingsChanged(): void;
}
