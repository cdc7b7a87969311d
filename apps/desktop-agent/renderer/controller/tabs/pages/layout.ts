/*
 * Switches the window between browsing and its other views, keeping the stores, the classes on the
 * app element and the sidebar in step. Bounds are measured from the DOM and passed on through
 * page.browser, once per animation frame, since the host's page does not move with the layout by
 * itself. Two small records, one for resizing and one for motion, hold the pending frame, so
 * repeated calls share it. The lifetime cancels both.
 */
import type { ViewBounds } from '#shared/tabs/surface.ts';
import type { BrowserLayout } from '../../../contracts/tabs/pages/operations.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';

/** How long a panel takes to slide in or out. */
export const LAYOUT_MOTION_MS = 320;

/**
 * Taken off together when the browser is hidden, so that none outlives it on the app element.
 */
const CLASSES_OF_BROWSING = [
  'is-browser-opening',
  'is-browser-task-chat-closed',
  'is-browser-assistant-open',
];

const pageArea = () => document.getElementById('browser-webview-stack');

/** Shows and hides the browser in the window, and keeps the host's page on its place while the layout moves. */
export function createBrowserLayout(page: PageParts): BrowserLayout {
  const { browser, task, taskTabs, workspace, view } = page.stores;
  const taskOwnsBrowserDocument = () => workspace.presentation().taskOwnsBrowserDocument;
  // In both records a frame of 0 means that none is pending. The deadline is on the clock of
  // performance.now().
  const resize = { frame: 0, withComposer: false };
  const sync = { frame: 0, deadline: 0 };
  page.lifetime.add(() => {
    cancelAnimationFrame(resize.frame);
    cancelAnimationFrame(sync.frame);
  });

  // A sidebar that made room for the list of recent tasks expands again when that closes, whoever closed it.
  page.lifetime.add(workspace.subscribe(() => syncWorkspaceLayout()));

  const selectedTaskOwnsSurface = () =>
    Boolean(task.snapshot().currentTaskId) &&
    (workspace.snapshot().selectedTabDocumentKind === 'task' || taskOwnsBrowserDocument());

  // True when a surface other than the task's own is pending, or when the workspace waits for
  // another tab. An empty pendingTabId means that it waits for none.
  function isLeavingTask(): boolean {
    const { browserSurface: surface } = page;
    const { pendingTabId } = workspace.snapshot();
    const tabId = taskTabs.url(task.snapshot().currentTaskId ?? '');
    const isOtherComing = surface.isPending() && !surface.isPending({ tabId });
    return isOtherComing || (pendingTabId !== '' && pendingTabId !== tabId);
  }

  // The panel's visibility is stored before syncWorkspaceLayout runs at the end, because that
  // reads it to decide about the sidebar.
  function setBrowserWorkspaceVisible(visible: boolean): void {
    if (visible) {
      page.taskView.closeHistoryTaskChrome();
      page.moves.startScreen.moveBack();
    }
    view.app?.classList.remove('is-internal-home');
    view.app?.classList.toggle('is-browsing', visible);
    browser.setBrowserPanelVisible(visible);
    if (visible) {
      // Whichever way led here, a task's pane never stands without its page.
      page.browser.setBrowserTaskContext(taskOwnsBrowserDocument());
    } else {
      setBrowserDirectBrowse(false);
      workspace.setBrowserDocumentOwner('none');
      view.app?.classList.remove(...CLASSES_OF_BROWSING);
      browser.patch({ browserOpening: false });
    }
    syncWorkspaceLayout();
  }

  function setBrowserDirectBrowse(enabled: boolean): void {
    browser.patch({ directBrowseMode: enabled });
    view.browserPanel?.classList.toggle('is-direct-browse', enabled);
  }

  function syncWorkspaceLayout(): void {
    // Once the browser panel shows, the sidebar is no longer held compact for this reason, even if
    // the list is still open.
    const isRoomy = !workspace.snapshot().taskSwitcherCollapsed && !browser.isBrowserPanelVisible();
    page.sidebar.setAutoCollapse('recent-tasks', isRoomy && feature('taskSwitcher').isVisible());
  }

  function setBrowserFullscreen(fullscreen: boolean): void {
    browser.patch({ browserFullscreen: fullscreen });
    view.app?.classList.toggle('is-browser-fullscreen', fullscreen);
    page.browser.updateMoreMenu({ fullscreen });
    // Waits a frame after the class has changed. The active page is read only then, so one that
    // was switched or suspended meanwhile is judged by its present state.
    requestAnimationFrame(() => {
      scheduleBrowserSurfaceSync();
      const { activeBrowserViewId: pageId, browserViewSuspendedForOverlay } = browser.snapshot();
      if (pageId && browser.isBrowserPanelVisible() && !browserViewSuspendedForOverlay)
        void page.browserSurface.resize(pageId).catch(() => false);
    });
  }

  function scheduleBrowserResizeSync({ resizeTaskComposer = false } = {}): void {
    // Requests within one frame are merged: if any of them wants the composer resized, the flag
    // stays set until the frame runs.
    resize.withComposer ||= resizeTaskComposer;
    resize.frame ||= requestAnimationFrame(() => {
      const { withComposer } = resize;
      // Cleared before the work, so that a call made during it gets a frame of its own instead of
      // being lost.
      Object.assign(resize, { frame: 0, withComposer: false });
      page.browser.syncEmbeddedBrowserBounds();
      if (withComposer && taskOwnsBrowserDocument()) page.taskView.resizeFollowupComposer();
    });
  }

  function scheduleBrowserSurfaceSync(durationMs = LAYOUT_MOTION_MS, { replaceDeadline = false } = {}): void {
    // Nothing slides when the user switches tabs.
    const isSwitching = browser.snapshot().browserTabActivationDepth > 0;
    const deadline = performance.now() + (isSwitching ? 0 : durationMs);
    // A shorter motion does not cut a longer one: with 320 ms asked at 1000 and 100 ms at 1100,
    // the deadline stays 1320. With replaceDeadline it becomes 1200. During a switch it is the
    // present moment, which leaves a single pass.
    sync.deadline = isSwitching || replaceDeadline ? deadline : Math.max(sync.deadline, deadline);
    sync.frame ||= requestAnimationFrame(syncSurface);
  }

  function syncSurface(): void {
    // Asks for the next frame before syncing, and syncs even when the deadline has passed. The
    // last pass thus measures the layout after the time for the motion is over.
    sync.frame = performance.now() < sync.deadline ? requestAnimationFrame(syncSurface) : 0;
    page.browser.syncEmbeddedBrowserBounds();
    page.browser.syncBrowserResizeHandle();
  }

  return {
    canUseEmbeddedBrowser: () => window.orvanBrowser?.open !== undefined,
    browserContentBounds,
    setBrowserWorkspaceVisible,
    setBrowserDirectBrowse,
    setBrowserFullscreen,
    syncWorkspaceLayout,
    scheduleBrowserResizeSync,
    scheduleBrowserSurfaceSync,
    taskOwnsBrowserDocument,
    selectedTaskOwnsSurface,
    // Stricter than selectedTaskOwnsSurface, which still holds while another tab is on its way.
    selectedTaskStays: () => selectedTaskOwnsSurface() && !isLeavingTask(),
  };
}

/** Lays the page out anew when the window, or the page's place in it, changes its size. */
export function followWindowSize(page: PageParts): void {
  const { browser } = page.stores;
  const showsPage = () => browser.snapshot().activeBrowserViewId !== null && browser.isBrowserPanelVisible();

  function layOut(): void {
    if (!showsPage()) return;
    page.browser.syncBrowserResizeHandle();
    page.browser.syncEmbeddedBrowserBounds();
  }

  // The preferred widths are restored before layOut, so that the bounds are taken from the layout
  // they produce.
  page.lifetime.listen(window, 'resize', () => {
    if (!showsPage()) return;
    page.browser.restoreBrowserSplitPreference();
    page.assistant.restoreBrowserAssistantWidthPreference();
    layOut();
    if (page.browser.taskOwnsBrowserDocument()) page.taskView.resizeFollowupComposer();
  });
  const area = pageArea();
  // Catches changes of the area that come without a resize of the window. If the area is not in
  // the document at this moment, nothing is observed later either.
  if (area) page.lifetime.observe(new ResizeObserver(layOut), area);
}

/**
 * Gives the box inside the border, relative to the viewport: with left at 100 and a border of 1, x
 * is 101. Without the area, all four are 0.
 */
function browserContentBounds(): ViewBounds {
  const area = pageArea();
  if (!area) return { x: 0, y: 0, width: 0, height: 0 };
  const { left, top } = area.getBoundingClientRect();
  const { clientLeft, clientTop, clientWidth: width, clientHeight: height } = area;
  return { x: left + clientLeft, y: top + clientTop, width, height };
}
