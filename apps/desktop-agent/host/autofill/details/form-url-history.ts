// The last address that a person typed into each field of a website, to offer it there again.
import { rm } from 'node:fs/promises';
import { join } from 'node:path';

import { sha256 } from '#common/sha256.ts';
import { atomicWrite } from '#common/storage/atomic-write.ts';
import { isOneOf, isRecord, matches, membersOf } from '#shared/checks.ts';
import { parseSecureUrl } from '#shared/web/web-url.ts';
import type { FieldOwner, FormField } from '../field-request.ts';
import type { PersonalDetailSuggestion } from './personal-detail-suggestions.ts';
import { fileChanges, readJsonFile, type Sealing, seal, unseal } from './sealed-file.ts';

const MAX_AGE = 90 * 24 * 60 * 60 * 1_000;
const MOST_ROWS = 100;
const LONGEST_URL = 1_000;
const LONGEST_FIELD_KEY = 4_000;

interface FormUrlHistoryRow {
  /** Of the field, see `historyKey`. */
  readonly key: string;
  readonly value: string;
  readonly time: number;
}

export interface FormUrlHistory {
  /** False when it was nothing to keep, or when `isCurrent` said no meanwhile. */
  remember(owner: FieldOwner, field: TypedField, isCurrent?: () => boolean): Promise<boolean>;
  /** One, or none. */
  suggestions(owner: FieldOwner, field: FormField): Promise<readonly PersonalDetailSuggestion[]>;
  /** Works without the protected storage, too. */
  clear(): Promise<void>;
}

export interface TypedField extends FormField {
  readonly value: string;
}

export function createFormUrlHistory(
  profileFolder: string,
  { sealing, now = Date.now }: { readonly sealing?: Sealing | undefined; readonly now?: () => number },
): FormUrlHistory {
  const file = join(profileFolder, 'data', 'form-url-history.json');

  async function read(): Promise<FormUrlHistoryRow[]> {
    const saved = await readJsonFile(file);
    if (saved === undefined) return [];
    const { version, encrypted } = membersOf(saved);
    if (version !== 1 || !sealing) throw new Error('Saved form URLs are unavailable.');
    const rows = (await unseal(sealing, encrypted)) ?? [];
    if (!Array.isArray(rows)) throw new Error('Invalid saved form URLs.');
    return rows.filter(isUsable).slice(0, MOST_ROWS);
  }

  function isUsable(row: unknown): row is FormUrlHistoryRow {
    const { key, value, time } = membersOf(row);
    const isRecent = typeof time === 'number' && time > now() - MAX_AGE && time <= now();
    return isRecord(row) && matches(key, /^[\da-f]{64}$/) && isRecent && rememberedFormUrl(value) !== null;
  }

  async function remember(owner: FieldOwner, field: TypedField, isCurrent = () => true): Promise<boolean> {
    const key = historyKey(owner, field.fieldKey);
    const value = acceptsUrls(field) ? rememberedFormUrl(field.value) : null;
    if (!key || value === null) return false;

    await fileChanges.run(file, async () => {
      const others = (await read()).filter((row) => row.key !== key);
      if (!isCurrent()) return;
      if (!sealing) throw new Error('Unlock secure storage to remember form URLs.');
      const rows = [{ key, value, time: now() }, ...others].slice(0, MOST_ROWS);
      const encrypted = await seal(sealing, rows);
      if (isCurrent()) await atomicWrite(file, JSON.stringify({ version: 1, encrypted }));
    });
    return isCurrent();
  }

  return Object.freeze({
    remember,
    async suggestions(owner, field) {
      const key = acceptsUrls(field) && historyKey(owner, field.fieldKey);
      const row = key && (await read()).find((one) => one.key === key);
      if (!row) return [];
      const { value } = row;
      return [
        {
          key: 'form-url-history',
          label: 'Previously entered URL',
          group: 'This form',
          sensitive: false,
          value,
        },
      ];
    },
    clear: () => fileChanges.run(file, () => rm(file, { force: true })),
  } satisfies FormUrlHistory);
}

/**
 * Whether saved addresses may be offered in a field. A field with a purpose of its own, such as an email
 * address, gets no address from here.
 */
function acceptsUrls({ type, autocomplete }: Pick<FormField, 'type' | 'autocomplete'>): boolean {
  const isAllowed = (token: string) =>
    ['', 'on', 'off', 'url'].includes(token) || token.startsWith('section-');
  return isOneOf(type, ['text', 'url']) && autocomplete.trim().toLowerCase().split(/\s+/).every(isAllowed);
}

/** The address in its normal form, if it is an encrypted one that tells nothing about the person. */
function rememberedFormUrl(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > LONGEST_URL) return null;
  const url = parseSecureUrl(value.trim());
  return url && !url.search && !url.hash ? url.href : null;
}

/** Tells the fields of all websites apart. Undefined where nothing may be kept. */
function historyKey({ topOrigin, origin, frameUrl }: FieldOwner, fieldKey: string): string | undefined {
  const url = URL.parse(frameUrl);
  const isOwn = url?.protocol === 'https:' && url.origin === origin;
  if (!isOwn || !fieldKey || fieldKey.length > LONGEST_FIELD_KEY) return undefined;
  return sha256(JSON.stringify([topOrigin, origin, url.pathname, fieldKey]));
}
