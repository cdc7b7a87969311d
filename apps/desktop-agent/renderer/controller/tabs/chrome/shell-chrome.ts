import type { PageParts } from '../../page-parts.ts';

/** Where the page's own storage keeps which features were found: the host knows nothing of it. */
const DISCOVERY = 'orvan.featureDiscoveryV1';

/** The sidebar's controls that a first run keeps out of sight until the user meets their feature. */
const REVEAL_TARGETS = new Map([
  ['spaces', '.rail-spaces, .rail-tasks'],
  ['music', '#sidebar-media'],
  ['calendar', '#sidebar-calendar'],
]);

export type ShellChrome = ReturnType<typeof createShellChrome>;

/** Small operations around the window's frame that several areas share. */
export function createShellChrome(page: PageParts) {
  const { workspace } = page.stores;

  /**
   * Moves the page along with every change of the sidebar's collapsed state: the page follows the rail to its
   * last frame.
   */
  function onSidebarCollapseChange({
    collapsed,
    hidden,
  }: {
    readonly collapsed: boolean;
    readonly hidden: boolean;
  }): void {
    const keepsColumn = workspace.snapshot().controlCenterMode === 'persistent';
    if (hidden || (collapsed && !keepsColumn)) page.overlays.closeProfileMenu();
    page.browser.syncEmbeddedBrowserBounds();
    requestAnimationFrame(() => page.browser.scheduleBrowserSurfaceSync());
  }

  return Object.freeze({
    onSidebarCollapseChange,
    revealProgressiveFeature: startDiscovery(page),
  });
}

/** Shows what was discovered before, and gives the function that discovers a feature. */
function startDiscovery({ stores: { view } }: PageParts): (name: string) => void {
  const { getUiPreference } = window.OrvanPreferenceStorage;
  const stored = localStorage.getItem(DISCOVERY) || '';
  const isFirstRun = stored === 'focused' || (!stored && !getUiPreference('onboardingState'));
  const discovered = new Set<string>();

  function revealProgressiveFeature(name: string): void {
    if (!name) return;
    discovered.add(name);
    const targets = REVEAL_TARGETS.get(name);
    for (const target of targets ? document.querySelectorAll<HTMLElement>(targets) : [])
      target.dataset.featureVisible = 'true';
    if (isFirstRun) localStorage.setItem(DISCOVERY, [...discovered].sort().join(','));
  }

  if (!stored) localStorage.setItem(DISCOVERY, isFirstRun ? 'focused' : 'all');
  view.app?.classList.toggle('is-progressive-start', isFirstRun);
  if (stored !== 'focused' && stored !== 'all')
    for (const name of stored.split(',')) revealProgressiveFeature(name);
  return revealProgressiveFeature;
}
