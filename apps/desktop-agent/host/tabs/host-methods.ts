// The methods through which a window's page drives its tabs.
import { setTimeout as pause } from 'node:timers/promises';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import type { NavigateOptions, NavigateResult, PageChoice, PageResult } from '#shared/tabs/requests.ts';
import { normalizeViewBounds, type PresentedSurface, type SurfaceResult } from '#shared/tabs/surface.ts';
import { collectFormEvidence } from '#shared/web/form-evidence.in-page.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import type { MainIpc } from '../bridge/main-ipc.ts';
import type { WorkspaceWindows } from '../windows/contract.ts';
import type { Tabs } from './contract.ts';
import { transferBrowserFocusToShell } from './keyboard.ts';
import { browserPageDestination, type Tab } from './tab.ts';

const PAGE_UNAVAILABLE = 'The active browser page is unavailable.';
const PAINT_INTERVAL_MS = 80;

/** What a call acts on. Every handler notes it before it waits: afterwards another window may be the current one. */
interface CallScope {
  readonly tabs: Tabs;
  readonly workspace: WorkspaceWindows;
  window(): ShellWindow;
  /** The tab named, else the selected one, and only while it is the window's own. */
  tab(choice: PageChoice | undefined): Tab | undefined;
}

export function answerTabMethods(ipc: MainIpc, tabs: Tabs, workspace: WorkspaceWindows): void {
  const scope: CallScope = {
    tabs,
    workspace,
    window() {
      const window = workspace.current;
      if (!window || window.state.closed) throw new Error(`${BRAND_NAME} window is unavailable.`);
      return window;
    },
    tab: (choice) => tabs.get(workspace.pageForWindowRequest(workspace.current, textOf(choice?.id))),
  };
  answerSurfaceMethods(ipc, scope);
  answerPageMethods(ipc, scope);
  answerListMethods(ipc, scope);
}

function answerSurfaceMethods(ipc: MainIpc, scope: CallScope): void {
  const { tabs, workspace } = scope;
  const surface = () => tabs.getBrowserSurfaceCoordinator(scope.window());

  function withPage(result: SurfaceResult): PresentedSurface {
    const tab = result.ok && !result.unchanged ? tabs.get(result.presentation.nativePageId) : undefined;
    return { ...result, page: tab ? tabs.browserViewState(tab) : null };
  }

  ipc.handle('orvan-browser:show', async (_, { id, bounds, focus, resumeOverlay }) => {
    const coordinator = surface();
    const { token } = coordinator.begin({ tabId: id, documentKind: 'web' });
    try {
      const tab = tabs.get(id) ?? (await tabs.reviveMinimizedBrowserPage(id));
      coordinator.commit({ token, pageId: id, bounds, focus, resumeOverlay: resumeOverlay === true });
      if (!tab) throw new Error('The browser page is no longer available.');
      return tabs.browserViewState(tab);
    } catch (error) {
      coordinator.cancel(token);
      throw error;
    }
  });
  ipc.handle('orvan-browser:surface-begin', (_, options) => surface().begin(options));
  ipc.handle('orvan-browser:surface-commit', async (_, options) => {
    const coordinator = surface();
    const { token, pageId } = options;
    if (pageId && !tabs.get(pageId) && coordinator.currentTransition(token))
      await tabs.reviveMinimizedBrowserPage(pageId);
    return { stale: false, ...withPage(coordinator.commit(options)) };
  });
  ipc.handle('orvan-browser:surface-cancel', (_, token) => surface().cancel(token));
  ipc.handle('orvan-browser:surface-suspend', (_, options) => surface().suspend(options));
  ipc.handle('orvan-browser:surface-resume', (_, options) => ({
    unchanged: false,
    ...withPage(surface().resume(options)),
  }));
  ipc.handle('orvan-browser:surface-resize', (_, options) => surface().resize(options));
  ipc.handle('orvan-browser:surface-state', () => surface().snapshot());
  ipc.handle('orvan-browser:page-openings', (_, given) => {
    const openings = listOf(given).map(membersOf);
    tabs.setOpenings(
      scope.window(),
      openings.map((one) => ({ ...normalizeViewBounds(one), radius: Math.max(0, Number(one.radius) || 0) })),
    );
    return { ok: true };
  });
  ipc.handle('orvan-browser:focus-page', async () => {
    const tab = tabs.selectedIn(workspace.current);
    if (!tab?.view.state.visible || !tab.view.window.state.focused) return { ok: false };
    return tabs.returnToTab(tab).then(
      () => ({ ok: true }),
      () => ({ ok: false }),
    );
  });

  ipc.handle('orvan-browser:resize', (_, options) => {
    const tab = scope.tab(options);
    if (tab) tabs.layOut(tab, options.bounds);
    return { ok: tab !== undefined };
  });
  ipc.handle('orvan-browser:hide', (_, options) => {
    const overlay = options?.overlay === true;
    if (overlay || options?.clearOverlay === true)
      workspace.updateContext(scope.window(), { browserViewsSuspendedForOverlay: overlay });
    surface().suspend({ reason: overlay ? 'legacy-overlay' : 'legacy-hide' });
    return { ok: true };
  });
  ipc.handle('orvan-browser:focus-shell', async (_, options) => {
    const window = workspace.current;
    if (!window || window.state.closed) return { ok: false };
    const pageId = options?.pageId;
    if (pageId && (tabs.selectedIn(window)?.id !== pageId || surface().presentation.nativePageId !== pageId))
      return { ok: false, stale: true };
    const { ok } = await transferBrowserFocusToShell(window);
    return { ok, windowFocused: window.state.focused, shellFocused: window.page.state.focused };
  });
}

function answerPageMethods(ipc: MainIpc, scope: CallScope): void {
  const { tabs, workspace } = scope;

  ipc.handle('orvan-browser:open', (_, options) => tabs.openBrowserPage(scope.window(), options ?? {}));
  ipc.handle('orvan-browser:create', (_, options) =>
    tabs.createNativeBrowserPage(scope.window(), options ?? {}),
  );

  ipc.handle('orvan-browser:navigate', (_, options) => {
    const tab = scope.tab(options);
    if (!tab) throw new Error(PAGE_UNAVAILABLE);
    return navigate(tabs, tab, options);
  });

  /** The selected tab, while developer tools are open for it or for the window's own page. */
  function tabWithReloadMenu(id: string): Tab | undefined {
    const tab = tabs.selectedIn(workspace.current);
    if (tab?.id !== id) return undefined;
    return tab.view.state.developerTools || tab.view.window.page.state.developerTools ? tab : undefined;
  }
  ipc.handle('orvan-browser:reload-menu-state', (_, id) => ({
    ok: tabWithReloadMenu(id)?.view.state.visible ?? false,
  }));
  // The open menu hides the page, so it need not be visible now.
  ipc.handle('orvan-browser:reload-with-mode', async (_, id, mode) => {
    const tab = tabWithReloadMenu(id);
    return { ok: tab !== undefined && (await tabs.reloadBrowserPage(tab, mode).catch(() => false)) };
  });

  ipc.handle('orvan-browser:zoom', async (_, options) => {
    const tab = scope.tab(options);
    const state = tab && (await tabs.browserPageZoom(tab, options.action).catch(() => undefined));
    return state ? { ok: true, ...state } : { ok: false };
  });
  ipc.handle('orvan-browser:snapshot', async (_, options) => {
    const tab = scope.tab(options);
    const dataUrl = tab ? await pictureOf(tab, options?.fresh === true) : null;
    return { ok: dataUrl !== null, dataUrl };
  });
  ipc.handle('orvan-browser:inspect-page', async (_, options) => {
    const tab = scope.tab(options);
    if (!tab) return { ok: false, application: { eligible: false, reason: 'No active page' } };
    return { ok: true, ...(await tab.view.call(collectFormEvidence, [])), url: tab.currentUrl };
  });
}

async function navigate(
  tabs: Tabs,
  tab: Tab,
  { action, navigation, isEntered }: NavigateOptions,
): Promise<NavigateResult> {
  const load = tab.loadState.snapshot();
  if (action === 'stop') {
    tab.loadState.cancelRecovery();
    await tab.view.stop();
    return tabs.browserViewState(tab);
  }
  const isRecoveryControl = typeof navigation === 'number';
  if (isRecoveryControl && (navigation !== load.navigation || !load.recoveryRequired))
    return tabs.browserViewState(tab);
  // The offer to reload a page that hangs stays until that has begun: the person may be asked first, and decline.
  const takesOffer = isRecoveryControl && action === 'reload' && load.phase !== 'unresponsive';
  if (action === 'keep-waiting' || takesOffer) tab.loadState.keepWaiting(navigation);
  if (action === 'keep-waiting') return tabs.browserViewState(tab);

  if (action === 'back' || action === 'forward') await tabs.navigateBrowserPage(tab, action);
  if (action === 'reload' && isEntered && tab.answersForm) {
    if (await tabs.mayLeavePage(tab)) tabs.startBrowserViewNavigation(tab, browserPageDestination(tab));
  } else if (action === 'reload' && !(await tabs.reloadBrowserPage(tab))) throw new Error(PAGE_UNAVAILABLE);
  return { ...tabs.browserViewState(tab), reloadStarted: action === 'reload' };
}

/**
 * A picture of the tab for the UI, or null. A fresh picture shows what has just changed, and is none when
 * another document came meanwhile. The UI puts up a late one, too: without any, the page's place stays empty
 * for as long as something floats over it.
 */
async function pictureOf(tab: Tab, fresh: boolean): Promise<string | null> {
  const document = tab.resourceDocumentEpoch;
  if (fresh) await pause(PAINT_INTERVAL_MS);
  const picture = await tab.view.capture({ format: 'png' }).catch(() => undefined);
  if (!picture || (fresh && document !== tab.resourceDocumentEpoch)) return null;
  return `data:image/png;base64,${Buffer.from(picture.bytes).toString('base64')}`;
}

function answerListMethods(ipc: MainIpc, scope: CallScope): void {
  const { tabs, workspace } = scope;
  const pages = () => tabs.listOpenBrowserPages(workspace.current);

  /**
   * The answer after a change to a tab. A minimized one without a page has no state, only its entry in the
   * list.
   */
  function changed(ok: boolean, id: string): PageResult {
    const tab = tabs.get(id);
    const page = ok && (tab ? tabs.browserViewState(tab) : pages().find((entry) => entry.id === id));
    return { ok, ...(page && { page }), pages: pages() };
  }

  ipc.handle('orvan-browser:list-pages', () => ({
    ok: true,
    pages: pages(),
    activeSpaceId: workspace.current && workspace.contextOf(workspace.current).activeSpaceId,
  }));
  ipc.handle('orvan-browser:reorder-pages', (_, pageIds) => ({
    ok: tabs.reorderOpenBrowserPages(scope.window(), listOf(pageIds).map(textOf)),
    pages: pages(),
  }));
  ipc.handle('orvan-browser:close-page', async (_, id) => {
    const window = tabs.windowOf({ id: textOf(id) });
    return { ok: await tabs.closeBrowserPage(textOf(id)), pages: tabs.listOpenBrowserPages(window) };
  });
  ipc.handle('orvan-browser:set-active-space', (_, spaceId) => ({
    ok: true,
    ...tabs.setActiveSpace(scope.window(), spaceId),
    pages: pages(),
  }));
  ipc.handle('orvan-browser:keep-typed-address', (_, id, text) => {
    tabs.keepTypedAddress(textOf(id), textOf(text));
    return { ok: true };
  });
  ipc.handle('orvan-browser:set-page-space', (_, id, spaceId) => changed(tabs.setPageSpace(id, spaceId), id));
  ipc.handle('orvan-browser:set-page-task-owner', (_, id, owner) =>
    changed(tabs.assignBrowserViewTaskOwner(id, owner), id),
  );
}
