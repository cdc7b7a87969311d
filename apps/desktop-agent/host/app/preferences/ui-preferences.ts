import type { SettingIpc } from '../../bridge/setting-ipc.ts';
import {
  isTextPreferenceKey,
  SWITCH_PREFERENCES,
  type SwitchPreference,
  type TextPreferenceKey,
  textPreference,
} from './preference-keys.ts';
import type { PreferenceValues, UiPreferenceStore } from './ui-preference-store.ts';

/** The active profile's choices. Without a profile nothing is stored and every reader gets its default. */
export interface UiPreferences {
  readUiPreferences(): PreferenceValues;
  getUiPreference(key: unknown): string | null;
  /** What pages may write goes through its own check first; false when it is refused. */
  writeUiPreference(key: unknown, value: unknown): boolean;
  isEnabled(key: SwitchPreference): boolean;
  /** Anything but `true` switches it off. */
  writeSwitch(key: SwitchPreference, enabled: unknown): boolean;
}

export interface PreferenceListeners {
  /** To be told to every open window. */
  readonly announce: (change: { readonly key: TextPreferenceKey; readonly value: string | null }) => void;
  readonly themeModeChanged: () => void;
  readonly diagnosticsChanged: () => void;
}

export function createUiPreferences(
  activeStore: () => UiPreferenceStore | undefined,
  listeners: PreferenceListeners,
): UiPreferences {
  function getUiPreference(key: unknown): string | null {
    return isTextPreferenceKey(key) ? (activeStore()?.getString(key) ?? null) : null;
  }

  function writeUiPreference(key: unknown, value: unknown): boolean {
    const store = activeStore();
    if (!store || !isTextPreferenceKey(key)) return false;
    const text = String(value ?? '');
    const { accept, announced } = textPreference(key);
    const accepted = accept ? accept(text, store.getString(key)) : text;
    if (accepted === undefined || !store.setString(key, accepted)) return false;

    if (announced) listeners.announce({ key, value: store.getString(key) });
    if (key === 'themeMode') listeners.themeModeChanged();
    return true;
  }

  function isEnabled(key: SwitchPreference): boolean {
    return activeStore()?.getBoolean(key, SWITCH_PREFERENCES[key]) ?? SWITCH_PREFERENCES[key];
  }

  function writeSwitch(key: SwitchPreference, enabled: unknown): boolean {
    const stored = activeStore()?.setBoolean(key, enabled) ?? false;
    if (stored && key === 'diagnosticsEnabled') listeners.diagnosticsChanged();
    return stored;
  }

  return Object.freeze({
    readUiPreferences: () => activeStore()?.read() ?? {},
    getUiPreference,
    writeUiPreference,
    isEnabled,
    writeSwitch,
  });
}

/** Pages read and write their choices while they wait. */
export function answerPreferenceChannels(ipc: SettingIpc, preferences: UiPreferences): void {
  ipc.answer('getUiPreference', preferences.getUiPreference, null);
  ipc.answer('setUiPreference', preferences.writeUiPreference, false);
  ipc.answer('getDiagnosticsEnabled', () => preferences.isEnabled('diagnosticsEnabled'), false);
  ipc.answer(
    'setDiagnosticsEnabled',
    (enabled) => preferences.writeSwitch('diagnosticsEnabled', enabled),
    false,
  );
}
