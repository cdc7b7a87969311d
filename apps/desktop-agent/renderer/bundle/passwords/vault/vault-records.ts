import type { PasswordVaultEntry, VaultAccount } from '#shared/passwords/vault.ts';

/** A login or a generated password, as opposed to a website where nothing is to be saved. */
export interface SavedEntry extends VaultAccount {
  readonly key: string;
  /** With its port, if it has one. */
  readonly host: string;
  readonly generatedDraft?: true | undefined;
  /** What a search looks at. */
  readonly searchText: string;
}

export interface ExcludedWebsite {
  readonly origin: string;
  readonly host: string;
}

const collator = new Intl.Collator();

export function recordKey({ origin, username, draftId }: VaultAccount): string {
  return JSON.stringify([origin, username, draftId ?? null]);
}

/** The logins among the records, by website, then by name. */
export function savedRecords(records: readonly PasswordVaultEntry[]): readonly SavedEntry[] {
  return records
    .flatMap(({ origin, username, neverSave, draftId, generatedDraft }) => {
      if (neverSave || username === undefined) return [];
      const account = { origin, username, ...(draftId !== undefined && { draftId }) };
      const searchText = `${origin} ${username}`.toLowerCase();
      return { ...account, key: recordKey(account), host: hostOf(origin), generatedDraft, searchText };
    })
    .sort((a, b) => collator.compare(a.origin, b.origin) || collator.compare(a.username, b.username));
}

export function excludedWebsites(records: readonly PasswordVaultEntry[]): readonly ExcludedWebsite[] {
  return records.filter(({ neverSave }) => neverSave).map(({ origin }) => ({ origin, host: hostOf(origin) }));
}

export function matchingRecords(saved: readonly SavedEntry[], search: string): readonly SavedEntry[] {
  const text = search.trim().toLowerCase();
  return text ? saved.filter(({ searchText }) => searchText.includes(text)) : saved;
}

export function hostOf(origin: string): string {
  return URL.parse(origin)?.host ?? origin;
}

export const plural = (count: number, one: string): string => `${count} ${one}${count === 1 ? '' : 's'}`;
