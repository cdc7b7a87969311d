import { errorMessage } from '#shared/coded-error.ts';
import {
  agentBuilderDocument,
  type InternalAddress,
  parseInternalTabUrl,
  preferencesDestination,
  preferencesDocument,
} from '#shared/tabs/internal-documents.ts';
import type { DocumentOperations } from '../../contracts/core/operations.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { createPreferencesRoutes } from './preferences-routes.ts';

/** The ways to the product's own documents, from a window's page and from one of them. */
export function createDocumentOperations(page: PageParts): DocumentOperations {
  const { browser, taskTabs, workspace, view } = page.stores;
  const routes = createPreferencesRoutes(page);

  async function openInternalAddress(address: string): Promise<unknown> {
    const taskId = taskTabs.taskId(address);
    if (taskId) return page.browser.openTaskDocument(taskId, { historyEntry: true });
    if (URL.parse(address)?.host === 'home') return page.navigation.handleHomeNavigation();
    const document = parseInternalTabUrl(address);
    return document ? open(document) : feature('toast').show('That internal page is not available.');
  }

  async function open(document: InternalAddress): Promise<boolean> {
    if (!page.document.isInternal) return openNativeInternalDocument(document);
    const staysHere =
      page.document.kind === 'preferences' &&
      document.kind === 'preferences' &&
      document.id === preferencesDocument(page.document).id;
    const isLatest = routes.begin();
    const action = { type: 'navigate-internal', url: document.displayUrl } as const;
    if (!(await window.orvanBrowser?.internalAction?.(action))?.ok) return false;
    if (!staysHere || !isLatest()) return true;
    if (await routes.show(preferencesDestination(document.route, document.section))) return true;

    const ready = routes.lastReady();
    const before = ready && preferencesDocument(ready);
    if (before && before.displayUrl !== document.displayUrl && isLatest()) {
      feature('toast').show('The Preferences destination is unavailable.');
      await open(before);
    }
    return false;
  }

  async function openNativeInternalDocument(document: InternalAddress): Promise<boolean> {
    const { id, displayUrl: url, title } = document;
    const { browserSurface: surface } = page;
    // At once: who types there from now on types for the page that comes.
    page.addressFocus.release();
    const transition = await surface.begin({ tabId: url, documentKind: 'internal' }).catch(() => null);
    if (!transition) return false;
    const { route } = preferencesDestination(document.route);
    browser.patch({ preferencesRoute: document.kind === 'agent-builder' ? document.kind : route });
    const leftPageId = browser.snapshot().activeBrowserViewId;
    makeRoom(leftPageId);
    page.browser.showBrowserNavigationProgress(url, title);

    let openedId = '';
    try {
      const opened = await window.orvanBrowser?.open?.({
        id,
        url,
        title,
        bounds: page.browser.browserContentBounds(),
        reuseExisting: false,
        // Only a page that loads goes to the place of its voice settings.
        refreshExistingPage: document.section === 'voice',
        spaceId: workspace.snapshot().activeSpaceId,
        activate: false,
      });
      if (!surface.isCurrent(transition)) return false;
      if (!opened) throw new Error('The internal page could not be displayed.');
      openedId = opened.id;
      const shown = await surface.commitNative(transition, opened.id, { tabId: opened.id });
      if (!shown) return false;

      browser.patch({ activeBrowserViewId: shown.id });
      page.browser.clearBrowserOverlaySnapshot();
      page.browser.showPageInChrome(shown, { url, title });
      page.browser.setBrowserLoading(false);
      await page.browser.refreshOpenBrowserPages();
      page.browser.scheduleBrowserResizeSync();
      page.assistant.updateAssistantDockVisibility();
      if (leftPageId && leftPageId !== shown.id) page.browserEvents.tell('documentOpened', leftPageId);
      return true;
    } catch (failure) {
      await surface.cancel(transition);
      if (openedId) await page.browser.refreshOpenBrowserPages();
      // The person has closed it while it opened.
      if (openedId && !browser.listedPage(openedId)) return false;
      if (page.browserPresentation.isCurrent(transition.epoch))
        page.browser.showEmbeddedBrowserError(url, errorMessage(failure));
      return false;
    }
  }

  /** Prepares the workspace for the page, before the page's place is measured. */
  function makeRoom(leftPageId: string | null): void {
    page.browser.prepareBrowserWorkspace({ taskContext: false });
    page.assistant.detachWorkspaceTaskForBrowserSwitch(leftPageId, null);
    page.browser.updateBrowserToolbarActions({ taskContext: false });
    page.browser.setBrowserDirectBrowse(true);
    page.browser.clearEmbeddedBrowserError();
    page.browser.setBrowserWorkspaceVisible(true);
    page.assistant.hidePageChat();
    view.app?.classList.remove('is-browser-assistant-open');
    page.overlays.closeProfileMenu();
    page.overlays.closeToolbarPopovers();
  }

  return Object.freeze<DocumentOperations>({
    openInternalAddress,
    enterInternalPreferencesBrowser: (route, section) =>
      open(preferencesDocument(preferencesDestination(route, section))),
    openNativeAgentBuilderDocument({ id, profile }) {
      const document = agentBuilderDocument(id);
      return open(profile?.name ? { ...document, title: `Build ${profile.name}` } : document);
    },
    onRoute: routes.onRoute,
    async showFirstRoute() {
      const isBuilder = page.document.kind === 'agent-builder';
      if (isBuilder && (await page.agentPages.showFirstDraft())) return true;
      return routes.show(isBuilder ? preferencesDestination('agents') : page.document);
    },
  });
}
