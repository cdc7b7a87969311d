// What the host asks of the window: menu commands, shortcuts pressed in pages, links from outside.
import { membersOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { createSequence } from '#shared/sequence.ts';
import { type ClosedTabSnapshot, type SelectionAction, spaceOfPage } from '#shared/tabs/pages.ts';
import type { TabCommand } from '#shared/windows/contract.ts';
import type { HostBridge } from '../../../contracts/globals/host.ts';
import type { TaskTabSnapshot } from '../../../contracts/globals/task-tabs.ts';
import { isKeyForNewTab } from '../../../page/start/early-typing.ts';
import { directBrowserUrl, webSearchUrl } from '../../../page/utilities/url-utils.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { returnToSpace } from '../chrome/closed-tabs.ts';
import { countChoices } from './page-steps.ts';

const REFERRAL_FAILED = 'Could not claim this invitation.';
/**
 * How long a window counts as just opened. On a busy machine it gets its first tab no later than this after
 * it takes keys.
 */
const JUST_OPENED_MS = 3_000;

export function listenForCommands(page: PageParts, host: HostBridge): void {
  const { browser } = page.stores;
  const takeTaskState = createTaskStates(page);

  /** Runs a command of the host. Nobody waits for it, so its failure is told here. */
  function run<Given extends unknown[]>(command: (...given: Given) => unknown) {
    return async (...given: Given) => {
      try {
        await command(...given);
      } catch (failure) {
        feature('toast').show(errorMessage(failure) || 'That didn’t work. Try again.');
      }
    };
  }

  /** The same for a command that leads somewhere else. */
  const move = <Given extends unknown[]>(command: (...given: Given) => unknown) =>
    run((...given: Given) => {
      clearTheWay(page);
      return command(...given);
    });

  let lastOpenedAt = Number.NEGATIVE_INFINITY;
  function openTab(incognito: boolean): Promise<unknown> {
    lastOpenedAt = performance.now();
    return page.browser.openMeantTab(() => page.browser.openNewBrowserTab({ taskContext: false, incognito }));
  }
  /**
   * Shows a tab that the host names. What that brings to a new window must not cover the tab in which the
   * person has begun to type there.
   */
  function showTab(pageId: string): unknown {
    if (performance.now() - lastOpenedAt < JUST_OPENED_MS) return;
    return pageId ? page.browser.openExistingBrowserPage(pageId) : showTabLeftOnScreen(page);
  }
  const newTab = move(() => openTab(false));
  const newIncognitoTab = move(() => openTab(true));

  // Several links may come at once, and a tab that is overtaken while it opens is none. Of the closed tabs each has the
  // place that it had among those closed after it.
  const inTurn = createSequence();
  const followLink = <Given extends unknown[]>(open: (...given: Given) => unknown) =>
    move((...given: Given) => inTurn(() => open(...given)));

  const endings = [
    host.onNewTab?.(newTab),
    host.onNewIncognitoTab?.(newIncognitoTab),
    host.onOpenHome?.(followLink(() => page.navigation.handleHomeNavigation())),
    host.onNewTask?.(move(() => page.navigation.openNewTaskWorkspace())),
    host.onNewPrivateTask?.(move(() => page.navigation.openNewTaskWorkspace({ privateSession: true }))),
    host.onReopenTab?.(
      move((closed) => page.browser.openMeantTab(() => inTurn(() => reopenTab(page, closed)))),
    ),
    host.onActivatePage?.(move(showTab)),
    host.onWindowTakenOver?.(run(page.tabStrip.takeOverWindow)),
    host.onOpenExternalUrl?.(
      followLink((url) => page.browser.openShortcutUrl(url, { reuseExisting: false, isOwedTab: true })),
    ),
    host.onContextOpenLink?.(run((link) => page.browser.openContextLink(link))),
    host.onOpenWorkflowDeepLink?.(move(({ slug }) => page.workflows.reviewSharedWorkflow(slug))),
    host.onOpenAgentDeepLink?.(move(({ id }) => feature('sharedAgentReview').reviewSharedAgent(id))),
    host.onOpenReferralDeepLink?.(run(({ code }) => redeemReferral(code))),
    host.onSelectionAction?.(run((selection) => actOnSelection(page, selection))),
    host.onTabCommand?.(run((command) => runTabCommand(page, command))),
    host.onOpenInternalDocument?.(
      move(
        ({ url, title }) =>
          url && title && page.browser.openMeantTab(() => page.documents.openInternalAddress(url)),
      ),
    ),
    host.onOpenVoiceSettings?.(
      move(() => page.documents.enterInternalPreferencesBrowser('preferences', 'voice')),
    ),
    host.onOpenTask?.(run((taskId) => openTask(page, host, taskId))),
    host.onTaskState?.(run(({ taskId, state }) => takeTaskState(taskId, state?.snapshot))),
    host.onConversationChanged?.(page.conversationChanges.hear),
    host.onExitFullscreen?.(() => {
      if (browser.snapshot().browserFullscreen) page.browser.setBrowserFullscreen(false);
      // The page keeps the keyboard while a question about it is open. The key puts that off.
      else feature('browserNotifications').close();
    }),
  ];
  for (const end of endings) if (end) page.lifetime.add(end);

  // Opens a tab by its key. The menu's commands come as these keys, too, in one queue with the typing that
  // follows them.
  function openTabOnShortcut(event: KeyboardEvent): void {
    if (!isKeyForNewTab(event)) return;
    event.preventDefault();
    event.stopPropagation();
    void (event.shiftKey ? newIncognitoTab() : newTab());
  }
  page.lifetime.listen(window, 'keydown', openTabOnShortcut, true);
}

/** Closes what lies over the tabs. It would cover the one that comes, and keep the keyboard from it. */
function clearTheWay({ overlays, browser }: PageParts): void {
  overlays.closeToolbarPopovers();
  browser.closeSpaceTabs();
}

/** Shows the tab that was left on screen, in the Space where it was: a task that is opened elsewhere moves there. */
async function showTabLeftOnScreen(page: PageParts): Promise<unknown> {
  const { taskTabs } = page.stores;
  const tabId = page.tabStrip.tabLeftOnScreen();
  const task = taskTabs.get(taskTabs.taskId(tabId));
  if (task) await page.spaces.beginIn(task.spaceId);
  return page.browser.openExistingBrowserPage(tabId);
}

/** Opens a closed tab again in its own Space. The screen is that of the person, who may have gone on to another one. */
async function reopenTab(page: PageParts, closed: ClosedTabSnapshot): Promise<unknown> {
  const { taskTabs } = page.stores;
  const target = taskTabs.reopenTarget(closed);
  const place = page.tabStrip.tabReopened(closed);
  await page.spaces.whenLoaded();
  // It may have been deleted since.
  const spaceId = page.chromeSources.getSpaces().find(({ id }) => id === spaceOfPage(closed))?.id ?? null;
  const isSeen = await returnToSpace(page, spaceId);
  if (target.kind === 'task') {
    if (isSeen) return page.tabStrip.openAt(place, () => page.browser.openTaskDocument(target.taskId));
    const tab = taskTabs.get(target.taskId) ?? taskTabs.open(target.taskId, closed.title, { spaceId });
    if (tab) tab.detached = false;
    return page.browser.renderOpenBrowserPages();
  }
  return page.browser.openNewBrowserTab({
    ...target.options,
    spaceId,
    returning: closed.returning,
    place,
    ...(!isSeen && { disposition: 'background-tab' }),
  });
}

async function runTabCommand(page: PageParts, command: TabCommand): Promise<unknown> {
  const { browser } = page;
  switch (command.action) {
    case 'reopen':
      clearTheWay(page);
      return page.tabStrip.reopenLastClosed();
    case 'search':
      return browser.openSpaceTabs();
    case 'cycle':
      clearTheWay(page);
      return browser.activateRelativeBrowserTab(command.offset);
    case 'select-index':
      clearTheWay(page);
      return browser.activateBrowserTabAt(command.index, { last: command.last });
    case 'reorder':
      return browser.reorderActiveBrowserTab(command.offset);
    case 'close':
      countChoices(1);
      return browser.closeActiveBrowserTab().finally(() => countChoices(-1));
    case 'zoom':
      return page.browserNavigation.zoomBrowserPage(command.zoom);
    default:
      command satisfies never;
  }
}

async function actOnSelection(page: PageParts, { action, selectionText = '', viewId }: SelectionAction) {
  const { browser } = page.stores;
  const text = selectionText.trim();
  if (!text && action !== 'ask-page') return;
  if (action === 'search') {
    // Whatever is selected in a private page stays private.
    const incognito = browser.listedPage(viewId)?.incognito ?? page.browser.activeBrowserPageIsIncognito();
    const url = directBrowserUrl(text) || webSearchUrl(text);
    await page.browser.openShortcutUrl(url, { reuseExactUrl: true, incognito });
    return;
  }
  if (viewId && viewId !== browser.snapshot().activeBrowserViewId)
    await page.browser.openExistingBrowserPage(viewId);
  page.assistant.setBrowserComposerOpen(true, { focus: false });
  if (action === 'ask') page.assistant.askPageChat(text);
  else action satisfies 'ask-page';
}

/**
 * Opens a task that the host names. A private one that comes from another window has no history to be loaded
 * from.
 */
async function openTask(page: PageParts, host: HostBridge, taskId: string): Promise<unknown> {
  const { taskTabs, workspace } = page.stores;
  const answer = taskTabs.get(taskId) ? null : await host.getTaskSession?.(taskId).catch(() => null);
  const snapshot = membersOf(answer?.session?.state).snapshot as TaskTabSnapshot | undefined;
  if (snapshot?.privateSession) {
    taskTabs.open(taskId, 'Task', { privateSession: true, spaceId: workspace.snapshot().activeSpaceId });
    taskTabs.setSnapshot(taskId, snapshot);
  }
  return page.browser.openTaskDocument(taskId);
}

/** Follows tasks that another window runs. That tells how they stand. */
function createTaskStates(page: PageParts) {
  const { taskTabs, task, scopes } = page.stores;
  /** The growing answers as they were told last. */
  const toldTexts = new Map<string, string>();

  return async function take(taskId: string, snapshot: TaskTabSnapshot | undefined): Promise<void> {
    const held = taskTabs.get(taskId)?.snapshot;
    // That window may not have heard yet what was added elsewhere.
    if (!taskId || !snapshot || (snapshot.revision ?? 0) < (held?.revision ?? 0)) return;
    const text = snapshot.streamingText ?? '';
    const hasGrown = text !== '' && text !== toldTexts.get(taskId);
    toldTexts.set(taskId, text);
    const isSameTurn = snapshot.lastTurnId === held?.lastTurnId && held?.result?.status === 'working';
    // It is told again when its question changes, and may be what was said before an answer that was given here.
    const isFormer = !text && String(snapshot.updatedAt) < String(held?.updatedAt);
    if (!isFormer || snapshot.revision !== held?.revision) page.conversationChanges.take(taskId, snapshot);
    // Since this window follows the turn, it shows the answer grow by itself.
    if (hasGrown && isSameTurn && scopes.current(taskId, 'workspace')) return;
    // It must not take the screen from a page that the user has turned to.
    if (task.snapshot().currentTaskId === taskId && page.browser.selectedTaskOwnsSurface())
      await page.history.restoreTaskHistory(taskId, {
        taskTab: true,
        preserveBrowser: true,
        reopenEvidence: false,
      });
  };
}

async function redeemReferral(code: string): Promise<void> {
  const status = await claimReferral(code).catch(
    (failure: unknown) => errorMessage(failure) || REFERRAL_FAILED,
  );
  feature('inviteFriends').open();
  feature('inviteFriends').setStatus(status);
}

async function claimReferral(code: string): Promise<string> {
  const headers = { 'content-type': 'application/json' };
  const response = await window.OrvanApi.request('/api/referrals/redeem', {
    method: 'POST',
    headers,
    body: { code },
  });
  const answer = await response.json();
  if (!response.ok || !answer.ok) return ('error' in answer && answer.error) || REFERRAL_FAILED;
  if (answer.referral?.claimed)
    return 'Invitation activated. Your referral bonus is available for this month and does not renew monthly.';
  if (answer.referral?.duplicate) return 'This installation already claimed its referral.';
  return 'Referral confirmed. You and your friend each received a one-time AI credit bonus for this month.';
}
