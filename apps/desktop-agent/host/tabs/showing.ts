// Puts tabs on the screen and takes them off, through one surface coordinator for each window.
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { BLANK_URL } from '#shared/tabs/addresses.ts';
import {
  type NativePage,
  normalizeViewBounds,
  type PageOpening,
  type ViewBounds,
} from '#shared/tabs/surface.ts';
import type { PageView, ShellWindow } from '#shell/types/index.ts';
import type { HostEvents } from '../bridge/host-events.ts';
import type { WorkspaceWindows } from '../windows/contract.ts';
import { type TabKeyboard, transferBrowserFocusToShell } from './keyboard.ts';
import type { TabNavigation } from './navigation.ts';
import type { PageList } from './page-list.ts';
import { createBrowserSurfaceCoordinator, type SurfaceCoordinator } from './surface-coordinator.ts';
import { keptUrl, type Tab } from './tab.ts';
import type { TabListeners } from './tab-listeners.ts';
import type { TabStore } from './tab-store.ts';

export interface PresentOptions {
  /** Where the window's tabs lay last, when left out. */
  readonly bounds?: ViewBounds | undefined;
  readonly documentKind?: string;
  /** False presents it hidden behind the UI's overlay. */
  readonly resumeOverlay?: boolean | undefined;
  /** False leaves the keyboard where it is. */
  readonly focus?: boolean | undefined;
}

export interface TabShowing {
  getBrowserSurfaceCoordinator(window: ShellWindow): SurfaceCoordinator;
  /** Shows the tab in its window at once. Whatever transition the UI had open there is stale from now on. */
  presentBrowserView(tab: Tab, options?: PresentOptions): void;
  /** Moves a tab's page; one in full screen goes on filling its window. */
  layOut(tab: Tab, bounds: ViewBounds | undefined): void;
  /** Parts of the window's page that are seen through whichever tab lies over them. */
  setOpenings(window: ShellWindow, openings: readonly PageOpening[]): void;
  /** Lifts the window's other visible views, such as the find bar, above this tab. */
  raiseHostedOverlays(tab: Tab): void;
  /**
   * Lets the view that a tab had keep painting while its replacement loads. `retire` runs when the returned function
   * is called, or when the window shows anything else.
   */
  retainOutgoingView(outgoing: Tab, retire: () => void): () => void;
}

/**
 * Ignores that a request to the engine fails: it does so only for a view that has just gone, whose end is
 * told by itself.
 */
const unlessGone = (request: Promise<unknown>) => void request.catch(() => {});

export function createTabShowing(parts: {
  readonly store: TabStore;
  readonly workspace: Pick<WorkspaceWindows, 'contextOf' | 'updateContext'>;
  /** Filled here, as windows first need theirs. */
  readonly coordinators: WeakMap<ShellWindow, SurfaceCoordinator>;
  readonly pageList: PageList;
  readonly listeners: Pick<TabListeners, 'tell'>;
  readonly navigation: Pick<TabNavigation, 'restoreDiscardedBrowserView'>;
  readonly keyboard: TabKeyboard;
  readonly events: Pick<HostEvents, 'pushToWindow'>;
}): TabShowing {
  const { store, workspace, coordinators, pageList, listeners } = parts;
  const tabAreas = new WeakMap<ShellWindow, ViewBounds>();
  const openings = new WeakMap<ShellWindow, readonly PageOpening[]>();
  const outgoingViews = new Map<PageView, () => void>();

  function getBrowserSurfaceCoordinator(window: ShellWindow): SurfaceCoordinator {
    const coordinator =
      coordinators.get(window) ??
      createBrowserSurfaceCoordinator({
        attachNative: (pageId, bounds, how) => showBrowserView(window, pageId, bounds, how),
        detachNative: (how) => hideBrowserViews(window, how),
        resizeNative(pageId, bounds) {
          const tab = store.get(pageId);
          if (tab) layOut(tab, bounds);
          return tab !== undefined;
        },
        describeNative,
        onChange(presentation) {
          pageList.emitOpenBrowserPages();
          parts.events.pushToWindow(window, 'orvan-browser:surface-state', presentation);
          listeners.tell('surfaceChanged', window, presentation);
        },
      });
    coordinators.set(window, coordinator);
    return coordinator;
  }

  function showBrowserView(
    window: ShellWindow,
    pageId: string,
    bounds: ViewBounds | undefined,
    { resumeOverlay, focus }: { readonly resumeOverlay: boolean; readonly focus: boolean },
  ): void {
    if (window.state.closed) throw new Error(`${BRAND_NAME} window is unavailable.`);
    const tab = store.get(pageId);
    if (!tab || store.windowOf(tab) !== window)
      throw new Error(`Browser view was not found in this ${BRAND_NAME} window.`);

    const last = store.selectedIn(window);
    listeners.tell('showing', tab, last);
    workspace.updateContext(window, {
      activeBrowserViewId: tab.id,
      browserViewsSuspendedForOverlay: !resumeOverlay,
    });
    tab.attached = true;
    // The strip puts it last, as it does with one that has given up its page.
    if (tab.minimized) store.moveToEnd([tab.id]);
    tab.minimized = false;
    place(tab, bounds);
    if (tab !== last)
      for (const expected of store.inWindow(window)) {
        expected.arrival?.resolve();
        expected.arrival = null;
      }

    // The destination comes before the page that was there goes, so the UI never shows between them.
    const waitsForAddress = tab.addressEntry && keptUrl(tab) === BLANK_URL;
    unlessGone(tab.view.setVisible(resumeOverlay && !waitsForAddress));
    for (const other of store.inWindow(window)) if (other !== tab) unlessGone(other.view.setVisible(false));
    retireOutgoingViews(window);
    if (!resumeOverlay) {
      listeners.tell('hidden', window);
      return;
    }

    raiseHostedOverlays(tab);
    tab.lastActivatedAt = Date.now();
    if (tab.userVisible && !tab.incognito) store.noteShown(tab.id);
    parts.navigation.restoreDiscardedBrowserView(tab);
    // Showing a tab never takes the keyboard from another program.
    const takesKeyboard = focus && window.state.focused && !waitsForAddress;
    if (waitsForAddress) unlessGone(transferBrowserFocusToShell(window));
    // A list over the same page was put aside, and they go on typing.
    else if (takesKeyboard && tab === last) unlessGone(parts.keyboard.returnToTab(tab));
    else if (takesKeyboard) unlessGone(parts.keyboard.goOnInTab(tab));
    listeners.tell('shown', tab, { focus: takesKeyboard });
  }

  function hideBrowserViews(
    window: ShellWindow,
    { preserveActive }: { readonly preserveActive: boolean },
  ): void {
    retireOutgoingViews(window);
    const tabs = store.inWindow(window);
    // Keys would go on to a page that nobody sees.
    if (tabs.some(({ view }) => view.state.visible && view.state.focused))
      unlessGone(transferBrowserFocusToShell(window));
    for (const tab of tabs) {
      tab.attached = false;
      unlessGone(tab.view.setVisible(false));
    }
    if (!preserveActive) workspace.updateContext(window, { activeBrowserViewId: null });
    listeners.tell('hidden', window);
    const { ORVAN_DEBUG_LEFT_CLICK_OVERLAY: logs }: EnvironmentVariables = process.env;
    if (logs === '1') logViews(window);
  }

  function logViews(window: ShellWindow): void {
    const children = window.views.map((view) => ({
      type: 'PageView',
      bounds: view.state.bounds,
      visible: view.state.visible,
      ...(store.forView(view) && { id: 'browser' }),
    }));
    const { activeBrowserViewId } = workspace.contextOf(window);
    console.log(JSON.stringify({ event: 'hideBrowserViews', activeBrowserViewId, children }));
  }

  function place({ view, htmlFullscreenWindow }: Tab, bounds: ViewBounds | undefined): void {
    if (bounds) tabAreas.set(view.window, normalizeViewBounds(bounds));
    const filled = htmlFullscreenWindow && { ...htmlFullscreenWindow.state.contentBounds, x: 0, y: 0 };
    unlessGone(view.setBounds(filled ?? tabAreas.get(view.window) ?? view.state.bounds));
    open(view);
  }

  function open(view: PageView): void {
    const { x, y } = view.state.bounds;
    const inWindow = openings.get(view.window) ?? [];
    unlessGone(view.setOpenings(inWindow.map((one) => ({ ...one, x: one.x - x, y: one.y - y }))));
  }

  function setOpenings(window: ShellWindow, given: readonly PageOpening[]): void {
    openings.set(window, given);
    const tab = store.selectedIn(window);
    if (tab) open(tab.view);
  }

  function layOut(tab: Tab, bounds: ViewBounds | undefined): void {
    place(tab, bounds);
    listeners.tell('resized', tab);
  }

  function describeNative(pageId: string): NativePage | null {
    const tab = store.get(pageId);
    if (!tab) return null;
    const { visible, bounds } = tab.view.state;
    return { ...pageList.browserViewState(tab), presentation: { attached: tab.attached, visible, bounds } };
  }

  function raiseHostedOverlays({ view }: Tab): void {
    const { views, page } = view.window;
    const covered = views
      .slice(0, views.indexOf(view))
      .filter(
        (other) =>
          other !== page && other.state.visible && !store.forView(other) && !outgoingViews.has(other),
      );
    // Each goes right above the tab, so the highest goes first.
    for (const overlay of covered.reverse()) unlessGone(overlay.raise(view));
  }

  function presentBrowserView(tab: Tab, { documentKind = 'web', ...options }: PresentOptions = {}): void {
    const coordinator = getBrowserSurfaceCoordinator(store.windowOf(tab) ?? tab.view.window);
    const { token } = coordinator.begin({ tabId: tab.id, documentKind });
    try {
      coordinator.commit({ ...options, token, pageId: tab.id });
    } catch (error) {
      coordinator.cancel(token);
      throw error;
    }
  }

  function retainOutgoingView({ view }: Tab, retire: () => void): () => void {
    const release = () => {
      if (outgoingViews.delete(view)) retire();
    };
    outgoingViews.set(view, release);
    return release;
  }

  function retireOutgoingViews(window: ShellWindow): void {
    for (const [view, release] of outgoingViews) if (view.window === window) release();
  }

  return Object.freeze({
    getBrowserSurfaceCoordinator,
    presentBrowserView,
    layOut,
    setOpenings,
    raiseHostedOverlays,
    retainOutgoingView,
  });
}
