/*
 * Declares how the page reads and writes its interface preferences and how it settles on a theme.
 * Preferences are reached by a known key, directly or through an adapter, and the theme functions
 * turn loose values into a mode and a resolved theme.
 */
import type { UiPreferenceKey } from '#shared/app/ui-preferences.ts';
import type { HostTheme, ResolvedTheme, ThemeMode } from './host.ts';

/** A storage for one key, for features that keep their state under a local key of their own. */
export interface PreferenceAdapter {
  getItem(storageKey: string): string | null;
  setItem(storageKey: string, value: string): void;
}

export interface PreferenceStorageGlobal {
  getUiPreference(key: UiPreferenceKey): string | null;
  setUiPreference(key: UiPreferenceKey, value: unknown): void;
  /**
   * The preference is chosen here, yet the adapter's methods still take a storage key on each
   * call.
   */
  persistentPreferenceStorage(key: UiPreferenceKey): PreferenceAdapter;
}

export interface ThemeSources {
  /**
   * Each source is optional, as is the whole argument of `initialize`, so an implementation must
   * manage without any of them.
   */
  getPreference?(key: UiPreferenceKey): string | null;
  getTheme?(): HostTheme | null;
  onThemeChanged?(listener: (theme: HostTheme) => void): () => void;
}

export interface ThemeGlobal {
  normalizeThemeMode(value: unknown): ThemeMode;
  resolvedTheme(mode: unknown): ResolvedTheme;
  apply(mode: unknown, resolved?: unknown, root?: HTMLElement | null): ResolvedTheme;
  initialize(sources?: ThemeSources): () => void;
}
