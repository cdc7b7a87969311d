import type { PageScript } from '#shell/types/index.ts';

/**
 * Hides the engine's own error page. The UI's card stands in its place, but not while the tab tries again: then it must
 * not be seen. It can still be read, as the agent does.
 */
export const HIDE_ERROR_PAGE: PageScript = {
  world: 'isolated',
  frames: 'main',
  source: `() => {
    if (location.protocol !== 'chrome-error:') return;
    const style = new CSSStyleSheet();
    style.replaceSync('body { opacity: 0 !important; pointer-events: none !important; }');
    document.adoptedStyleSheets = [style];
  }`,
};
