import type { WorkspaceNavigationOperations } from '../../contracts/core/operations.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { createHistoryTaskChrome } from './history-task-chrome.ts';
import { createHomeNavigation } from './home-navigation.ts';
import { createHomeEntry } from './home-screen.ts';
import { createStartScreen } from './start-screen.ts';
import { createTaskExits } from './task-exits.ts';

/** Every move of the window between Home, a draft and a task. */
export function createNavigation(page: PageParts) {
  const { workspace, view, browser } = page.stores;
  const startScreen = createStartScreen(view.browserPanel);
  const exits = createTaskExits(page);
  const enterInternalHomeBrowser = createHomeEntry(page, startScreen);

  // The list of to-dos is the only page so far that fills the workspace.
  const hasFullPageWorkspaceSurface = () => !workspace.snapshot().todoQueueCollapsed;
  function closeFullPageWorkspaceSurfaces(): void {
    workspace.setTodoQueueCollapsed(true);
    // They would cover the tab that comes, and keep the keyboard from it. They are gone when this returns.
    feature('meetingNotes').close();
    feature('inviteFriends').close();
    feature('feedbackDialog').close();
  }

  const navigation: WorkspaceNavigationOperations = Object.freeze({
    ...createHomeNavigation(page, { exits, enterInternalHomeBrowser }),
    enterInternalHomeBrowser,
    returnTaskToHome: exits.returnTaskToHome,
    openNewTaskWorkspace: exits.openNewTaskWorkspace,
    hasFullPageWorkspaceSurface,
    closeFullPageWorkspaceSurfaces,
    async enterExclusiveWorkspaceSurface() {
      const epoch = browser.snapshot().workspaceNavigationEpoch + 1;
      browser.patch({ workspaceNavigationEpoch: epoch });
      await page.browser.closeInAppBrowser();
      return browser.snapshot().workspaceNavigationEpoch === epoch;
    },
  });

  return Object.freeze({
    navigation,
    startScreen,
    taskChrome: createHistoryTaskChrome(page, startScreen),
  });
}
