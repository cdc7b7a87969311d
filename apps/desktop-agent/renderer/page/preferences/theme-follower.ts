/** Has a page without preferences of its own look as the system does. */
export function followSystemTheme(page: Window): void {
  const darkScheme = page.matchMedia('(prefers-color-scheme: dark)');
  const root = page.document.documentElement;
  const follow = () => {
    const theme = darkScheme.matches ? 'dark' : 'light';
    root.dataset.theme = theme;
    root.style.colorScheme = theme;
  };
  darkScheme.addEventListener('change', follow);
  follow();
}
