import type { SettingIpc } from '../../bridge/setting-ipc.ts';
import type { PreferenceKeys, SwitchPreference } from './preference-keys.ts';
import type { PreferenceValues, UiPreferenceStore } from './ui-preference-store.ts';

/** The active profile's choices. Without a profile nothing is stored and every reader gets its default. */
export interface UiPreferences {
  readUiPreferences(): PreferenceValues;
  getUiPreference(key: unknown): string | null;
  /** Every text that has a value. */
  getUiPreferences(): Readonly<Record<string, string>>;
  /** What pages may write goes through its own check first; false when it is refused. */
  writeUiPreference(key: unknown, value: unknown): boolean;
  isEnabled(key: SwitchPreference): boolean;
  /** Anything but `true` switches it off. */
  writeSwitch(key: SwitchPreference, enabled: unknown): boolean;
  /** All or nothing. */
  writeSwitches(patch: Partial<Record<SwitchPreference, boolean>>): boolean;
}

export interface PreferenceListeners {
  /** To be told to every open window. */
  readonly announce: (change: { readonly key: string; readonly value: string | null }) => void;
  readonly themeModeChanged: () => void;
  readonly diagnosticsChanged: () => void;
}

export function createUiPreferences(
  { texts, switches }: PreferenceKeys,
  activeStore: () => UiPreferenceStore | undefined,
  listeners: PreferenceListeners,
): UiPreferences {
  const isTextPreferenceKey = (key: unknown): key is string =>
    typeof key === 'string' && Object.hasOwn(texts, key);

  function getUiPreference(key: unknown): string | null {
    return isTextPreferenceKey(key) ? (activeStore()?.getString(key) ?? null) : null;
  }

  function getUiPreferences(): Readonly<Record<string, string>> {
    const values = Object.entries(activeStore()?.read() ?? {});
    return Object.fromEntries(
      values.filter((entry): entry is [string, string] => isTextPreferenceKey(entry[0])),
    );
  }

  function writeUiPreference(key: unknown, value: unknown): boolean {
    const store = activeStore();
    if (!store || !isTextPreferenceKey(key)) return false;
    const text = String(value ?? '');
    const { accept, announced } = texts[key] ?? {};
    const accepted = accept ? accept(text, store.getString(key)) : text;
    if (accepted === undefined || !store.setString(key, accepted)) return false;

    if (announced) listeners.announce({ key, value: store.getString(key) });
    if (key === 'themeMode') listeners.themeModeChanged();
    return true;
  }

  function isEnabled(key: SwitchPreference): boolean {
    return activeStore()?.getBoolean(key, switches[key]) ?? switches[key];
  }

  function writeSwitch(key: SwitchPreference, enabled: unknown): boolean {
    const stored = activeStore()?.setBoolean(key, enabled) ?? false;
    if (stored && key === 'diagnosticsEnabled') listeners.diagnosticsChanged();
    return stored;
  }

  return Object.freeze({
    readUiPreferences: () => activeStore()?.read() ?? {},
    getUiPreference,
    getUiPreferences,
    writeUiPreference,
    isEnabled,
    writeSwitch,
    writeSwitches: (patch: Partial<Record<SwitchPreference, boolean>>) =>
      activeStore()?.setBooleans(patch) ?? false,
  });
}

/** Pages read and write their choices while they wait. */
export function answerPreferenceChannels(ipc: SettingIpc, preferences: UiPreferences): void {
  ipc.answer('getUiPreference', preferences.getUiPreference, null);
  ipc.answer('getUiPreferences', preferences.getUiPreferences, null);
  ipc.answer('setUiPreference', preferences.writeUiPreference, false);
  ipc.answer('getDiagnosticsEnabled', () => preferences.isEnabled('diagnosticsEnabled'), false);
  ipc.answer(
    'setDiagnosticsEnabled',
    (enabled) => preferences.writeSwitch('diagnosticsEnabled', enabled),
    false,
  );
}
