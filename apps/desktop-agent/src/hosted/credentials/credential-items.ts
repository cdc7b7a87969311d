import { isRecord, type JsonRecord } from '#shared/checks.ts';

/** The file of secrets: in the "data" folder of a profile, and in that of the runtime for what profiles share. */
export const CREDENTIALS_FILE = 'credentials.local.json';

/** The secrets in the file, by service. The first versions kept them side by side with the version. */
export function credentialItems(document: JsonRecord): JsonRecord {
  if (isRecord(document.items)) return document.items;
  const { version: _, ...items } = document;
  return items;
}
