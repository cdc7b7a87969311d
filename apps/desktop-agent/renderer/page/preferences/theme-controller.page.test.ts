/*
 * Checks how the mode, the host and the system's colour scheme decide the theme on the page's root
 * element. A single fake media query stands for the system, and one controller serves the tests.
 * Each test begins with a light system and no inline style, while the data attributes stay from
 * the test before.
 */
import { beforeEach, expect, test } from 'vitest';
import type { HostTheme } from '../../contracts/globals/host.ts';
import { createThemeController } from './theme-controller.ts';
import { followSystemTheme } from './theme-follower.ts';

const root = document.documentElement;
const scheme = Object.assign(new EventTarget(), { matches: false });
const page = { document, matchMedia: () => scheme } as unknown as Window;
const theme = createThemeController(page);

function systemTurns(dark: boolean) {
  // Set before the event, so that a listener reading the query finds the new value.
  scheme.matches = dark;
  scheme.dispatchEvent(new Event('change'));
}

beforeEach(() => {
  scheme.matches = false;
  root.removeAttribute('style');
});

// A valid resolved theme decides what is shown, even against the mode: "light" with "dark" shows
// dark. "blue" is ignored, and the unknown mode "sepia" falls back to the system.
test.each([
  [' Dark ', undefined, 'dark', 'dark'],
  ['sepia', undefined, 'system', 'light'],
  ['system', 'dark', 'system', 'dark'],
  ['light', 'dark', 'light', 'dark'],
  ['light', 'blue', 'light', 'light'],
])('%j resolved as %j shows the mode %s in %s', (mode, resolved, shownMode, shown) => {
  expect(theme.apply(mode, resolved)).toBe(shown);
  expect({ ...root.dataset }).toMatchObject({ themeMode: shownMode, theme: shown });
  expect(root.style.colorScheme).toBe(shown);
});

test('follows the system only when asked to, and the host always', () => {
  let push = (_theme: HostTheme) => {};
  const stop = theme.initialize({
    getPreference: () => 'system',
    onThemeChanged: (listener) => {
      push = listener;
      return () => {
        push = () => {};
      };
    },
  });
  systemTurns(true);
  expect(root.dataset.theme).toBe('dark');
  push({ mode: 'light', resolved: 'light' });
  systemTurns(true);
  expect(root.dataset.theme).toBe('light');
  push({ mode: 'system', resolved: 'light' });
  // After this, the system and the host both turn dark, and either would change the light theme if
  // it were still heard.
  stop();
  systemTurns(true);
  push({ mode: 'dark' });
  expect(root.dataset.theme).toBe('light');
});

test('the host’s mode wins over the preference, and no page means light', () => {
  // The call at the end stops the following at once.
  theme.initialize({ getPreference: () => 'light', getTheme: () => ({ mode: 'dark', resolved: 'dark' }) })();
  expect(root.dataset.themeMode).toBe('dark');
  expect(theme.apply('dark', 'dark', null)).toBe('light');
});

test('a page without preferences looks as the system does', () => {
  followSystemTheme(page);
  expect(root.dataset.theme).toBe('light');
  systemTurns(true);
  expect([root.dataset.theme, root.style.colorScheme]).toEqual(['dark', 'dark']);
});
