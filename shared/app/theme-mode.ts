import { textOf } from '../checks.ts';
import type { ThemeMode } from './contract.ts';

/** The theme that a stored or given text means. */
export function normalizeThemeMode(value: unknown): ThemeMode {
  const mode = textOf(value).trim().toLowerCase();
  return mode === 'light' || mode === 'dark' ? mode : 'system';
}
