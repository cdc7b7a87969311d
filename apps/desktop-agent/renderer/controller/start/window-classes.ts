import type { PageLifetime } from '../../contracts/core/page-lifetime.ts';

/** Lets the styles know the platform, and on the Mac whether the window is the active one. */
export function showPlatform(root: Element, platform: string | undefined, lifetime: PageLifetime): void {
  const isMac = platform === 'darwin';
  root.classList.toggle('is-macos', isMac);
  root.classList.toggle('is-windows', platform === 'win32');
  const showFocus = () => root.classList.toggle('is-window-inactive', isMac && !document.hasFocus());
  showFocus();
  lifetime.listen(window, 'focus', showFocus);
  lifetime.listen(window, 'blur', showFocus);
}
