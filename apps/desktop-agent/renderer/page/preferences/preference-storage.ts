import type { UiPreferenceKey } from '#shared/app/ui-preferences.ts';
import { isRecord } from '#shared/checks.ts';
import type { HostBridge } from '../../contracts/globals/host.ts';
import type { PreferenceAdapter, PreferenceStorageGlobal } from '../../contracts/globals/preferences.ts';

/** The task that the window opens with. */
export const LAST_WORKSPACE_TASK_KEY = 'lastWorkspaceTaskId';

const MIRROR_PREFIX = 'orvan.';

/**
 * Preferences live with the host, so that every window sees the same ones. The page's own copy serves where
 * the host has no value, and lets what older pages kept for themselves move over.
 */
export function createPreferenceStorage(
  local: Storage,
  host: Pick<HostBridge, 'getUiPreference' | 'setUiPreference'> = {},
): PreferenceStorageGlobal {
  function getUiPreference(key: UiPreferenceKey): string | null {
    const kept = host.getUiPreference?.(key) ?? null;
    const mirrored = local.getItem(MIRROR_PREFIX + key);
    // An older host cut long texts short. The page's copy of this one is still whole.
    const isCutShort =
      key === 'browserAssistantOpen' &&
      kept !== null &&
      mirrored !== null &&
      !isVisibilityMap(kept) &&
      isVisibilityMap(mirrored);
    if (!isCutShort) return kept ?? mirrored;
    host.setUiPreference?.(key, mirrored);
    return mirrored;
  }

  function setUiPreference(key: UiPreferenceKey, value: unknown): void {
    const text = String(value);
    local.setItem(MIRROR_PREFIX + key, text);
    host.setUiPreference?.(key, text);
  }

  function persistentPreferenceStorage(key: UiPreferenceKey): PreferenceAdapter {
    function getItem(storageKey: string): string | null {
      const kept = getUiPreference(key);
      if (kept === '') {
        // Reset on purpose: what this page still holds is out of date.
        local.removeItem(storageKey);
        local.setItem(MIRROR_PREFIX + key, '');
        return '';
      }
      if (kept !== null) {
        local.setItem(storageKey, kept);
        return kept;
      }
      const own = local.getItem(storageKey);
      if (own) setUiPreference(key, own);
      return own;
    }

    function setItem(storageKey: string, value: string): void {
      local.setItem(storageKey, value);
      setUiPreference(key, value);
    }

    return Object.freeze({ getItem, setItem });
  }

  return Object.freeze({ getUiPreference, setUiPreference, persistentPreferenceStorage });
}

function isVisibilityMap(text: string): boolean {
  try {
    const map: unknown = JSON.parse(text);
    return isRecord(map) && Object.values(map).every((open) => typeof open === 'boolean');
  } catch {
    return false;
  }
}
