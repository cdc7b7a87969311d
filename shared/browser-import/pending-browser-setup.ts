import { isPlainRecord } from '../bridge/bounded-value.ts';
import { parseJson } from '../parse-json.ts';

const MAXIMUM_ITEMS = 50;

/** What of the first run is still to be done, without anything else the page sent; undefined when they are malformed. */
export function normalizePendingBrowserSetup(text: string): string | undefined {
  const items = parseJson(text);
  if (!Array.isArray(items) || items.length > MAXIMUM_ITEMS) return undefined;
  const normalized = items.map(normalizeItem);
  return normalized.includes(undefined) ? undefined : JSON.stringify(normalized);
}

function normalizeItem(item: unknown): object | undefined {
  if (!isPlainRecord(item)) return undefined;
  const { kind, browserId, profileId, address } = item;
  if (kind === 'email') return isTextOfAtMost(address, 256) ? { kind, address } : undefined;
  if (kind !== 'bookmarks' && kind !== 'passwords') return undefined;
  if (!isTextOfAtMost(browserId, 120) || !isTextOfAtMost(profileId, 256)) return undefined;
  if (kind === 'passwords') return { browserId, profileId, kind };
  return {
    browserId,
    profileId,
    kind,
    includeOpenTabs: item.includeOpenTabs === true,
    includePasswords: item.includePasswords === true,
  };
}

function isTextOfAtMost(value: unknown, length: number): boolean {
  return typeof value === 'string' && value.length <= length;
}
