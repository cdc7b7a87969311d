import type { JsonRecord } from '#shared/checks.ts';

/** Sites that the user has at hand. */
export interface UserPlaces {
  listSavedApps(): Promise<readonly JsonRecord[]>;
  /** What was taken over from other browsers. */
  readBrowserImportSummary(): Promise<JsonRecord | null>;
}

/** For as long as none can be saved. */
export const noUserPlaces: UserPlaces = Object.freeze({
  listSavedApps: async () => [],
  readBrowserImportSummary: async () => null,
} satisfies UserPlaces);
