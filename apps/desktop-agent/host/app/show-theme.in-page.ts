import type { ThemeRecord } from '#shared/app/contract.ts';

/** Sets what the UI's style sheets go by. */
export function showThemeInPage({ mode, resolved }: ThemeRecord): void {
  const root = document.documentElement;
  if (!root) return;
  root.dataset.themeMode = mode;
  root.dataset.theme = resolved;
  root.style.colorScheme = resolved;
}
