import { isPlainRecord } from '../bridge/bounded-value.ts';
import { parseJson } from '../parse-json.ts';
import { text } from '../shapes.ts';

const MAXIMUM_ITEMS = 50;
const isShortText = text(120);
const isLongText = text(256);

/** What of the first run is still to be done, without anything else the page sent; undefined when it is malformed. */
export function normalizePendingBrowserSetup(json: string): string | undefined {
  const items = parseJson(json);
  if (!Array.isArray(items) || items.length > MAXIMUM_ITEMS) return undefined;
  const normalized = items.map(normalizeItem);
  return normalized.includes(undefined) ? undefined : JSON.stringify(normalized);
}

function normalizeItem(item: unknown): object | undefined {
  if (!isPlainRecord(item)) return undefined;
  const { kind, browserId, profileId, address } = item;
  if (kind === 'email') return isLongText(address) ? { kind, address } : undefined;
  if (kind !== 'bookmarks' && kind !== 'passwords') return undefined;
  if (!isShortText(browserId) || !isLongText(profileId)) return undefined;
  if (kind === 'passwords') return { browserId, profileId, kind };
  return {
    browserId,
    profileId,
    kind,
    includeOpenTabs: item.includeOpenTabs === true,
    includePasswords: item.includePasswords === true,
  };
}
