// Whether the user last had the chat open or closed, site by site.
import { isRecord } from '#shared/checks.ts';
import { isWebUrl } from '#shared/tabs/addresses.ts';
import type { PreferenceOperations } from '../../../contracts/core/operations.ts';
import { browserViewKey } from '../../../page/workspace/page-addresses.ts';

const KEY = 'browserAssistantOpen';
/** The longest text that is saved. The host refuses a longer one. */
const MAX_LENGTH = 100_000;

export function siteChoice(preferences: PreferenceOperations, url: string): boolean | undefined {
  const choice = storedChoices(preferences).get(siteKey(url));
  return typeof choice === 'boolean' ? choice : undefined;
}

/**
 * Saves what was chosen for a site. When they no longer fit, the sites that were chosen for longest ago are forgotten.
 */
export function saveSiteChoice(preferences: PreferenceOperations, url: string, open: boolean): void {
  const site = siteKey(url);
  if (!site) return;
  const choices = storedChoices(preferences);
  choices.delete(site);
  choices.set(site, open);
  const text = () => JSON.stringify(Object.fromEntries(choices));
  for (const oldest of choices.keys()) {
    if (text().length <= MAX_LENGTH) break;
    choices.delete(oldest);
  }
  preferences.setUiPreference(KEY, text());
}

/** The key of the site that an address is on. A local PDF is a site of its own. The empty text for what has no chat. */
export function siteKey(address: string): string {
  if (isWebUrl(address)) return browserViewKey(address);
  const url = URL.parse(address);
  return url?.protocol === 'file:' && !url.host && /\.pdf$/i.test(url.pathname) ? address : '';
}

function storedChoices(preferences: PreferenceOperations): Map<string, unknown> {
  try {
    const stored: unknown = JSON.parse(preferences.getUiPreference(KEY) ?? '');
    return new Map(isRecord(stored) ? Object.entries(stored) : []);
  } catch {
    return new Map();
  }
}
