// Runs before the first paint, which already has the right theme.
const host = window.orvanBrowser;

window.OrvanTheme.initialize({
  getPreference: (key) => host?.getUiPreference?.(key) || window.localStorage.getItem(`orvan.${key}`),
  getTheme: () => host?.getTheme?.() ?? null,
  onThemeChanged: (listener) => host?.onThemeChanged?.(listener) ?? (() => {}),
});
