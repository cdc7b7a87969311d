import { createEpoch } from '#shared/epoch.ts';
import {
  hasOwnTab,
  internalDocumentQuery,
  type PreferencesDestination,
  type PreferencesRoute,
  preferencesDocument,
} from '#shared/tabs/internal-documents.ts';
import type { RouteListener } from '../../contracts/core/operations.ts';
import type { PageParts } from '../page-parts.ts';

const ROUTE_CLASSES: Readonly<Record<string, PreferencesRoute>> = {
  'is-internal-agents': 'agents',
  'is-agents-open': 'agents',
  'is-workflows-open': 'automations',
  'is-downloads-open': 'downloads',
  'is-insights-open': 'insights',
};

/** Shows one route of Preferences at a time, inside their document. */
export function createPreferencesRoutes(page: PageParts) {
  const { browser, workspace, view } = page.stores;
  const listeners = new Set<RouteListener>();
  let shownRoute: PreferencesRoute | undefined;
  let lastReady: PreferencesDestination | undefined;

  /**
   * Shows the part of Preferences that an address names. False when an area could not do so. The document is
   * revealed all the same.
   */
  async function show({ route, section }: PreferencesDestination): Promise<boolean> {
    const address = preferencesDocument({ route, section });
    // So that a reload stays here, and the host knows what the tab shows.
    history.replaceState(null, '', internalDocumentQuery(address));
    document.title = address.title;
    browser.patch({ preferencesRoute: route, currentBrowserUrl: address.displayUrl });
    workspace.setControlCenterMode(hasOwnTab(route) ? 'closed' : 'persistent');
    view.app?.classList.remove('is-internal-home');
    view.app?.classList.add('is-internal-preferences');
    for (const [name, of] of Object.entries(ROUTE_CLASSES)) view.app?.classList.toggle(name, of === route);
    if (route !== shownRoute) showPagesOf(route);
    shownRoute = route;

    const answers = await Promise.allSettled([...listeners].map(async (hear) => hear({ route, section })));
    const failures = answers.filter((answer) => answer.status === 'rejected');
    for (const { reason } of failures) reportError(reason);
    if (failures.length === 0) lastReady = { route, section };
    document.documentElement.dataset.orvantaRouteReady = 'true';
    return failures.length === 0;
  }

  return Object.freeze({
    show,
    lastReady: () => lastReady,
    /** Begins a move, and gives what tells whether it still is the latest. */
    begin: createEpoch().begin,
    onRoute(listener: RouteListener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  });
}

function showPagesOf(route: PreferencesRoute): void {
  const pages = [...document.querySelectorAll<HTMLElement>('.internal-pages > [data-routes]')];
  for (const page of pages) {
    page.hidden = !page.dataset.routes?.split(' ').includes(route);
    page.scrollTop = 0;
  }
  document.querySelector('.internal-page-missing')?.toggleAttribute(
    'hidden',
    pages.some((page) => !page.hidden),
  );
}
