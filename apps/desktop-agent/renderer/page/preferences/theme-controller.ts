/*
 * Resolves a theme choice to light or dark, writes it to the root element and keeps it current.
 * The root's data attribute for the mode doubles as shared state: when the system's scheme
 * changes, initialize reads it back, so the mode applied last decides whether the page follows.
 */
import { normalizeThemeMode } from '#shared/app/theme-mode.ts';
import type { HostTheme, ResolvedTheme } from '../../contracts/globals/host.ts';
import type { ThemeGlobal, ThemeSources } from '../../contracts/globals/preferences.ts';

export function createThemeController(page: Window): ThemeGlobal {
  const darkScheme = page.matchMedia('(prefers-color-scheme: dark)');

  function resolvedTheme(mode: unknown): ResolvedTheme {
    const normalized = normalizeThemeMode(mode);
    if (normalized !== 'system') return normalized;
    return darkScheme.matches ? 'dark' : 'light';
  }

  function apply(
    mode: unknown,
    resolved?: unknown,
    root: HTMLElement | null = page.document.documentElement,
  ) {
    if (!root) return 'light';
    // A resolved theme handed in wins over the page's own media query; any other value, undefined
    // included, is worked out from the mode.
    const theme = resolved === 'light' || resolved === 'dark' ? resolved : resolvedTheme(mode);
    root.dataset.themeMode = normalizeThemeMode(mode);
    root.dataset.theme = theme;
    root.style.colorScheme = theme;
    return theme;
  }

  function initialize({ getPreference, getTheme, onThemeChanged }: ThemeSources = {}): () => void {
    const theme = getTheme?.();
    apply(theme?.mode || getPreference?.('themeMode'), theme?.resolved);

    const followSystem = () => {
      const mode = page.document.documentElement.dataset.themeMode;
      if (normalizeThemeMode(mode) === 'system') apply('system');
    };
    darkScheme.addEventListener('change', followSystem);
    const unsubscribe = onThemeChanged?.((pushed: HostTheme) => apply(pushed.mode, pushed.resolved));

    // Until this runs, both the media query listener and the subscription keep applying themes.
    return () => {
      darkScheme.removeEventListener('change', followSystem);
      unsubscribe?.();
    };
  }

  return Object.freeze({ normalizeThemeMode, resolvedTheme, apply, initialize });
}
