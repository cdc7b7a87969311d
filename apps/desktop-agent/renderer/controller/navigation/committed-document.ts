/*
 * Carries the state of the workspace and browser stores over to the DOM: classes and data
 * attributes on the app element, and which of the main surface, start screen, task chat and
 * browser panel is hidden. It draws once at the start and again whenever a store reports a change.
 * Nothing is read back from the DOM except whether the panel is hidden already.
 */
import type { WorkspaceSnapshot } from '../../contracts/globals/workspace-state.ts';
import type { PageStores } from '../../contracts/page-stores.ts';

/** Classes of the app element that follow the workspace. */
const WORKSPACE_CLASSES: Readonly<Record<string, (snapshot: WorkspaceSnapshot) => boolean>> = {
  'is-browser-task-compact': ({ browserDocumentOwner }) => browserDocumentOwner === 'task',
  'is-task-switcher-collapsed': ({ taskSwitcherCollapsed }) => taskSwitcherCollapsed,
  'is-history-open': ({ taskHistoryOpen }) => taskHistoryOpen,
  'is-tasks-open': ({ todoQueueCollapsed }) => !todoQueueCollapsed,
  'is-task-exiting': ({ taskExitTransitionId }) => taskExitTransitionId !== 0,
  'is-task-restoring': ({ taskRestorePending }) => taskRestorePending,
  'is-control-center-open': ({ controlCenterMode }) => controlCenterMode === 'persistent',
  'is-profile-popover-open': ({ controlCenterMode }) => controlCenterMode === 'popover',
  'is-history-task-chrome': ({ historyTaskChromeOpen }) => historyTaskChromeOpen,
};

/** Shows the document that is selected, and hides every other. Gives the function that stops it. */
export function showCommittedDocument({ workspace, browser, view }: PageStores): () => void {
  const mainSurface = document.querySelector<HTMLElement>('.main-surface');
  const startScreen = document.querySelector<HTMLElement>('.start-screen');
  const taskChat = document.querySelector<HTMLElement>('.task-chat');

  function show(snapshot: WorkspaceSnapshot = workspace.snapshot()): void {
    const { app, browserPanel } = view;
    if (!app) return;
    const kind = snapshot.selectedTabDocumentKind;
    const { mainSurfaceHidden, browserDocumentOwner, taskOwnsBrowserDocument } = workspace.presentation();
    if (kind) app.dataset.tabDocument = kind;
    else delete app.dataset.tabDocument;
    app.dataset.browserDocumentOwner = browserDocumentOwner;
    // The second argument makes `toggle` set or clear the class outright, so drawing the same
    // state twice changes nothing.
    for (const [name, isOn] of Object.entries(WORKSPACE_CLASSES)) app.classList.toggle(name, isOn(snapshot));
    browserPanel?.classList.toggle('is-history-task-chrome', snapshot.historyTaskChromeOpen);

    if (mainSurface) {
      mainSurface.hidden = mainSurfaceHidden;
      // `inert` keeps focus and clicks out of the surface, in step with its being hidden.
      mainSurface.inert = mainSurfaceHidden;
      if (mainSurfaceHidden) mainSurface.setAttribute('aria-hidden', 'true');
      else mainSurface.removeAttribute('aria-hidden');
    }
    // With no kind selected the start screen shows, just as for `home`.
    if (startScreen) startScreen.hidden = kind !== '' && kind !== 'home';
    // The chat also stays when the task owns the browser document: with kind `web` and that
    // ownership it is shown beside the page.
    if (taskChat) taskChat.hidden = kind !== 'task' && !taskOwnsBrowserDocument;
  }

  function showPanel(): void {
    const isHidden = !browser.isBrowserPanelVisible();
    if (view.browserPanel && view.browserPanel.hidden !== isHidden) view.browserPanel.hidden = isHidden;
  }

  // Subscriptions tell of later changes, so the present state is drawn first.
  show();
  showPanel();
  const endings = [workspace.subscribe(show), browser.subscribe(showPanel)];
  return () => {
    for (const end of endings) end();
  };
}
