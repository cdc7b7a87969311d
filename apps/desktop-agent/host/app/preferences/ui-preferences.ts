import {
  isUiPreferenceKey,
  UI_PREFERENCES,
  type UiPreference,
  type UiPreferenceKey,
  type UiPreferenceTexts,
} from '#shared/app/ui-preferences.ts';
import type { SettingIpc } from '../../bridge/setting-ipc.ts';
import type { PreferenceKeys, SwitchPreference } from './preference-keys.ts';
import type { UiPreferenceStore } from './ui-preference-store.ts';

/** The active profile's choices. Without a profile nothing is stored and every reader gets its default. */
export interface UiPreferences {
  readUiPreferences(): { readonly [Key in SwitchPreference | UiPreferenceKey]?: string | boolean };
  getUiPreference(key: UiPreferenceKey): string | null;
  /** Every text that has a value. */
  getUiPreferences(): UiPreferenceTexts;
  /** What pages may write goes through its own check first; false when it is refused. */
  writeUiPreference(key: UiPreferenceKey, value: unknown): boolean;
  isEnabled(key: SwitchPreference): boolean;
  /** Anything but `true` switches it off. */
  writeSwitch(key: SwitchPreference, enabled: unknown): boolean;
  /** All or nothing. */
  writeSwitches<Patch extends SwitchPatch>(patch: Patch & OnlySwitches<Patch>): boolean;
}

type SwitchPatch = Partial<Record<SwitchPreference, boolean>>;
/** The compiler looks for no misspelt names in what is spread into a record, and one of them refuses the whole patch. */
type OnlySwitches<Patch> = { readonly [Key in Exclude<keyof Patch, SwitchPreference>]: never };

export interface PreferenceListeners {
  /** To be told to every open window. */
  readonly announce: (change: { readonly key: UiPreferenceKey; readonly value: string | null }) => void;
  readonly themeModeChanged: () => void;
  readonly diagnosticsChanged: () => void;
}

export function createUiPreferences(
  { switches }: PreferenceKeys,
  activeStore: () => UiPreferenceStore | undefined,
  listeners: PreferenceListeners,
): UiPreferences {
  function getUiPreference(key: UiPreferenceKey): string | null {
    return activeStore()?.getString(key) ?? null;
  }

  function getUiPreferences(): UiPreferenceTexts {
    const values = Object.entries(activeStore()?.read() ?? {});
    return Object.fromEntries(
      values.filter((entry): entry is [string, string] => isUiPreferenceKey(entry[0])),
    );
  }

  function writeUiPreference(key: UiPreferenceKey, value: unknown): boolean {
    const store = activeStore();
    if (!store) return false;
    const text = String(value ?? '');
    const { accept, announced }: UiPreference = UI_PREFERENCES[key];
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
    writeSwitches: (patch: SwitchPatch) => activeStore()?.setBooleans(patch) ?? false,
  });
}

/** Answers pages that read and write their choices, which wait for it. */
export function answerPreferenceChannels(
  ipc: SettingIpc,
  preferences: UiPreferences,
  crashReportAddress: string | undefined,
): void {
  ipc.answer(
    'getUiPreference',
    (key) => (isUiPreferenceKey(key) ? preferences.getUiPreference(key) : null),
    null,
  );
  ipc.answer('getUiPreferences', preferences.getUiPreferences, null);
  ipc.answer(
    'setUiPreference',
    (key, value) => isUiPreferenceKey(key) && preferences.writeUiPreference(key, value),
    false,
  );
  ipc.answer(
    'getDiagnosticsEnabled',
    () => (crashReportAddress ? preferences.isEnabled('diagnosticsEnabled') : null),
    false,
  );
  ipc.answer(
    'setDiagnosticsEnabled',
    (enabled) => preferences.writeSwitch('diagnosticsEnabled', enabled),
    false,
  );
}
