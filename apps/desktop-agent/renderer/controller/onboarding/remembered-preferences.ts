import type { UiPreferenceKey } from '#shared/app/ui-preferences.ts';
import type { PreferenceAdapter } from '../../contracts/globals/preferences.ts';
import type { PageParts } from '../page-parts.ts';

/** How long preferences are remembered. Another profile's are not announced one by one. */
const REMEMBERED_MS = 30_000;

export interface RememberedPreferences {
  readonly getUiPreference: (key: UiPreferenceKey) => string | null;
  readonly persistentPreferenceStorage: (key: UiPreferenceKey) => PreferenceAdapter;
}

/**
 * Preferences for whoever looks every second: the page stands still while it asks the host for one. Only those whose
 * changes the host announces.
 */
export function createRememberedPreferences({
  lifetime,
}: Pick<PageParts, 'lifetime'>): RememberedPreferences {
  const preferences = window.OrvanPreferenceStorage;
  const known = new Map<UiPreferenceKey, { readonly value: string | null; readonly until: number }>();
  const stop = window.orvanBrowser?.onUiPreferenceChanged?.(({ key }) => known.delete(key));
  if (stop) lifetime.add(stop);

  function remember(key: UiPreferenceKey, read: () => string | null): string | null {
    const found = known.get(key);
    if (found && found.until > Date.now()) return found.value;
    const value = read();
    known.set(key, { value, until: Date.now() + REMEMBERED_MS });
    return value;
  }

  return Object.freeze<RememberedPreferences>({
    getUiPreference: (key) => remember(key, () => preferences.getUiPreference(key)),
    persistentPreferenceStorage(key) {
      const { getItem, setItem } = preferences.persistentPreferenceStorage(key);
      return Object.freeze({
        getItem: (storageKey: string) => remember(key, () => getItem(storageKey)),
        setItem(storageKey: string, value: string) {
          known.delete(key);
          setItem(storageKey, value);
        },
      });
    },
  });
}
