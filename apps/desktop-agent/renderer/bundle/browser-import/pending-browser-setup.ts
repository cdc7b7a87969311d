import { isRecord } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { PasswordsImported } from '../../contracts/browser-import/operations.ts';

/** What was begun in the first run and is to be offered again: an import, or sending a link that verifies an address. */
export type PendingBrowserSetup =
  | { readonly kind: 'email'; readonly address: string }
  | { readonly browserId: string; readonly profileId: string; readonly kind: 'passwords' }
  | {
      readonly browserId: string;
      readonly profileId: string;
      readonly kind: 'bookmarks';
      readonly includeOpenTabs: boolean;
      readonly includePasswords: boolean;
    };

const PREFERENCE = 'pendingBrowserSetup';
const PAGE_KEY = 'orvan.pending-browser-setup.v1';
const NOTHING = '[]';

/**
 * Keeps the list with the host, for the profile. The page holds only what the host would not take, which then is
 * newer than what the host has. The key that callers name makes no difference.
 */
export const pendingBrowserSetupStorage = Object.freeze({
  getItem(_key?: string): string {
    const held = localStorage.getItem(PAGE_KEY);
    const kept = window.orvanBrowser?.getUiPreference?.(PREFERENCE);
    if (held === null && typeof kept === 'string') return kept;
    const list = held ?? NOTHING;
    if (offer(list)) localStorage.removeItem(PAGE_KEY);
    return list;
  },
  setItem(_key: string, list: string): void {
    if (offer(list)) localStorage.removeItem(PAGE_KEY);
    else localStorage.setItem(PAGE_KEY, list);
  },
});

const offer = (list: string) => window.orvanBrowser?.setUiPreference?.(PREFERENCE, list) === true;

/** What is still to be set up after the first run. A list that can't be read counts as empty. */
export function readPendingBrowserSetup(): PendingBrowserSetup[] {
  const list = parseJson(pendingBrowserSetupStorage.getItem());
  return Array.isArray(list)
    ? list.filter(isRecord).map((item) => item as unknown as PendingBrowserSetup)
    : [];
}

export const writePendingBrowserSetup = (list: readonly PendingBrowserSetup[]): void =>
  pendingBrowserSetupStorage.setItem('', JSON.stringify(list));

/** Notes that the profile's passwords still have to come over, or that they have. */
export function markPasswordsPending(
  { browserId, profileId }: { readonly browserId: string; readonly profileId: string },
  isPending: boolean,
): void {
  const others = readPendingBrowserSetup().filter(
    (item) => item.kind !== 'passwords' || item.browserId !== browserId || item.profileId !== profileId,
  );
  writePendingBrowserSetup(isPending ? [...others, { browserId, profileId, kind: 'passwords' }] : others);
}

/** Hears of every change, whichever page made it. */
export function onPendingBrowserSetup(listener: () => void): () => void {
  const stop = window.orvanBrowser?.onUiPreferenceChanged?.(({ key }) => key === PREFERENCE && listener());
  window.addEventListener('browser-setup:changed', listener);
  return () => {
    stop?.();
    window.removeEventListener('browser-setup:changed', listener);
  };
}

const CHANNEL = 'orvanta-password-import';

/** Hears when passwords were imported, in every window: the Preferences are a page of their own. */
export function onPasswordsImported(listener: (imported: PasswordsImported) => Promise<unknown>): void {
  const channel = new BroadcastChannel(CHANNEL);
  channel.onmessage = ({ data }) => void listener(data).catch(() => {});
}
