import type { TourOptions } from '../../contracts/onboarding/tour.ts';
import { nextFrame } from '../../page/utilities/next-frame.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

export function createGuidedTour(page: PageParts) {
  const sidebar = feature('sidebar');
  const options: TourOptions = {
    storage: window.OrvanPreferenceStorage.persistentPreferenceStorage('onboardingTourState'),
    isSidebarCollapsed: () => sidebar.collapse.isCollapsed(),
    setSidebarCollapsed: (isCollapsed) => sidebar.collapse.holdOpen(!isCollapsed),
    async openSurface(step) {
      if (step !== 'spaces') return false;
      sidebar.spacesPopover.open();
      return sidebar.spacesPopover.isOpen();
    },
    closeTeachingSurfaces: () => page.overlays.closeToolbarPopovers(),
    trackEvent: (body) => {
      window.OrvanApi.json('/api/analytics/onboarding-tour', { method: 'POST', body }).catch(() => {});
    },
  };
  return feature('onboardingTour').createController(options);
}

/** Opens the tour on Home, from any page. False when it can't be shown. */
export async function replayGuidedTour(page: PageParts): Promise<boolean> {
  if (page.document.isInternal) {
    const answer = await window.orvanBrowser
      ?.internalAction?.({ type: 'open-guided-tour' })
      .catch(() => null);
    return answer?.ok === true;
  }
  if (page.guidedTour.isOpen()) return true;
  if (!(await page.navigation.enterInternalHomeBrowser({ replaceWorkspace: true }))) return false;
  // It leads to them, so they must be in sight.
  for (const name of ['spaces', 'music', 'calendar']) page.shellChrome.revealProgressiveFeature(name);
  await nextFrame();
  return page.guidedTour.open();
}

/** Tells the tour what the person opens and does meanwhile. */
export function startTourSignals(page: PageParts): void {
  const { lifetime, stores } = page;
  const { surfaceState } = window.OrvanRenderer;
  const music = surfaceState('music');
  const calendar = surfaceState('calendar');
  let { activeSpaceId } = stores.workspace.snapshot();
  let hasLoaded = false;
  void page.spaces.whenLoaded().then(() => {
    activeSpaceId = stores.workspace.snapshot().activeSpaceId;
    hasLoaded = true;
  });
  for (const end of [
    music.subscribe('music-provider-popover', () =>
      page.guidedTour.setExternalSurfaceOpen(
        'music:popover',
        music.get('music-provider-popover').hidden === false,
      ),
    ),
    calendar.subscribe('sidebar-calendar-popover', () =>
      page.guidedTour.setExternalSurfaceOpen(
        'calendar:popover',
        calendar.get('sidebar-calendar-popover').hidden === false,
      ),
    ),
    stores.workspace.subscribe(() => {
      const { activeSpaceId: now } = stores.workspace.snapshot();
      if (!hasLoaded || now === activeSpaceId) return;
      activeSpaceId = now;
      page.guidedTour.completeSpaces();
      page.contextualGuidance.markUsed('spaces');
    }),
  ])
    lifetime.add(end);
}

/** A key for those who work on the tour. */
export async function offerTourKey(page: PageParts): Promise<void> {
  const build = await window.orvanBrowser?.getAppInfo?.().catch(() => null);
  if (build?.packaged && build.environment === 'production') return;
  page.lifetime.listen(
    window,
    'keydown',
    (event) => {
      const isOurs = (event.metaKey || event.ctrlKey) && event.shiftKey && !event.altKey;
      if (!isOurs || event.code !== 'KeyG' || event.repeat || event.isComposing || event.defaultPrevented)
        return;
      event.preventDefault();
      event.stopPropagation();
      page.onboarding.close();
      void replayGuidedTour(page);
    },
    { capture: true },
  );
}
