import type { ThemeRecord } from '#shared/app/contract.ts';
import { normalizeThemeMode } from '#shared/app/theme-mode.ts';
import type { Appearance, PageView, ShellWindow, WindowOptions } from '#shell/types/index.ts';
import { showThemeInPage } from './show-theme.in-page.ts';

const LIGHT_WINDOW_BACKGROUND = '#f4f2ee';
const DARK_BACKGROUND = '#1c2222';

/** The appearance of the active profile. Only pages of our own are ever themed. */
export interface Theme {
  currentTheme(): ThemeRecord;
  /** What a window shows until its page has painted. */
  appWindowBackground(): string;
  /** What a window shows that is only being opened. Without one nobody knows yet whether the system is dark. */
  newWindowBackground(): Pick<WindowOptions, 'background' | 'darkBackground'>;
  blankBrowserBackground(): string;
  /** Follows what the profile has stored, in native surfaces and every open page of ours. */
  applyStoredTheme(): ThemeRecord;
}

export function createTheme(options: {
  readonly appearance: Appearance;
  readonly storedMode: () => string | null;
  /** Pages that show the UI now, the current window's first. */
  readonly ownPages: () => readonly PageView[];
  /** Their title bars have the colour of the theme. */
  readonly windows: () => readonly Pick<ShellWindow, 'setBackground'>[];
  readonly announce: (theme: ThemeRecord) => void;
}): Theme {
  const { appearance, storedMode, ownPages, windows, announce } = options;
  appearance.on('changed', () => {
    if (currentTheme().mode === 'system') publish();
  });

  function currentTheme(): ThemeRecord {
    const mode = normalizeThemeMode(storedMode());
    return { mode, resolved: mode === 'system' ? (appearance.dark ? 'dark' : 'light') : mode };
  }

  function applyStoredTheme(): ThemeRecord {
    appearance.setMode(currentTheme().mode);
    return publish();
  }

  function publish(): ThemeRecord {
    const theme = currentTheme();
    announce(theme);
    // A page that does not listen yet still changes its colours; one that is just going needs them no more.
    for (const page of ownPages()) page.call(showThemeInPage, [theme]).catch(() => {});
    for (const window of windows()) window.setBackground(appWindowBackground()).catch(() => {});
    return theme;
  }

  function background(light: string): string {
    return currentTheme().resolved === 'dark' ? DARK_BACKGROUND : light;
  }

  const appWindowBackground = () => background(LIGHT_WINDOW_BACKGROUND);

  return Object.freeze({
    currentTheme,
    appWindowBackground,
    newWindowBackground: () =>
      currentTheme().mode === 'system'
        ? { background: LIGHT_WINDOW_BACKGROUND, darkBackground: DARK_BACKGROUND }
        : { background: appWindowBackground() },
    blankBrowserBackground: () => background('#fbfaf8'),
    applyStoredTheme,
  });
}
