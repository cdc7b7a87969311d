// A task waits while the user signs in on its page, and goes on by itself afterwards.
import { membersOf } from '#shared/checks.ts';
import { errorMessage, failureFacts } from '#shared/coded-error.ts';
import { isWebUrl } from '#shared/tabs/addresses.ts';
import { isWithinDomain, webHost } from '#shared/web/web-url.ts';
import type { OAuthCallback, SeenPage, SignIn } from '../../../contracts/tabs/beside-tasks/operations.ts';
import type { LocalTurnContext, TaskResult, TaskTurnOptions } from '../../../contracts/tasks/task-turn.ts';
import { sendPageEvent } from '../../../page/utilities/page-events.ts';
import {
  authenticationServiceForBrowserUrl,
  browserPageLooksLikeAuthentication,
  isAppSignIn,
  isPageSignIn,
} from '../../../page/workspace/sign-in-pages.ts';
import { HOME_TAB_ID } from '../../../page/workspace/tab-document.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { hasPendingTurn, isTurnWorking } from '../../tasks/contract.ts';

/**
 * How long a page must stay at its address. A sign-in passes through several: only one at which the page
 * stays counts.
 */
const SETTLE_MS = 220;

/** Something in the automation may itself end the sign-in, so it begins by itself only once. */
const ASKED_AGAIN =
  'The site asks to sign in again, right after you did. Sign in on the open page, then press Retry.';
const NOT_CONNECTED = 'Couldn’t finish connecting';
type OAuthFailure = NonNullable<OAuthCallback['reason']>;

const OAUTH_FAILURES: Readonly<Record<OAuthFailure, readonly [title: string, detail: string]>> = {
  expired: [
    'Sign-in request expired',
    'Authorize again to continue. Your existing permissions are unchanged.',
  ],
  cancelled: [
    'Connection cancelled',
    'No new permissions were added. You can authorize again when you’re ready.',
  ],
  unavailable: [NOT_CONNECTED, 'Check your connection, then start a new authorization request.'],
  error: [NOT_CONNECTED, 'Start a new authorization request to try again.'],
};

export function createSignIn(page: PageParts): SignIn {
  const { browser, task, workspace, view } = page.stores;
  const isWorking = () => isTurnWorking(page, task.snapshot().currentTaskId);
  /** Whether an answer is still being saved. Another turn would end its own. */
  const isSaving = () => !isWorking() && hasPendingTurn(page, task.snapshot().currentTaskId);
  let cancelCheck: (() => void) | undefined;
  let lastContinuation = '';
  let isContinuing = false;

  const filledIn = ({ url, title }: SeenPage) => ({
    url: url || browser.snapshot().currentBrowserUrl,
    title: title || (view.browserPanelTitle?.textContent ?? ''),
  });

  /** Gives the test whether the same task still waits for the same sign-in, beside the same page. */
  function watchWait(): () => boolean {
    const { currentExecution: execution } = task.snapshot();
    const moment = () => {
      const { currentTaskId, sessionEpoch } = task.snapshot();
      const pageId = browser.snapshot().activeBrowserViewId;
      return [currentTaskId, sessionEpoch, workspace.snapshot().selectionEpoch, pageId].join('|');
    };
    const began = moment();
    // What the page beside the task shows says nothing about access to an app.
    const waits = execution?.needsLogin && isPageSignIn(execution) && !membersOf(execution).mcpAuthorization;
    if (!waits || !page.browser.selectedTaskOwnsSurface()) return () => false;
    return () =>
      moment() === began &&
      task.snapshot().currentExecution === execution &&
      page.browser.selectedTaskOwnsSurface();
  }

  function scheduleCheck(seen: SeenPage, stillWaits: () => boolean): void {
    cancelCheck?.();
    cancelCheck = page.schedulePageTimeout(() => {
      if (workspace.snapshot().taskRestorePending) scheduleCheck({ ...seen, loading: false }, stillWaits);
      else if (seen.loading || !stillWaits()) return;
      else if (isSaving()) scheduleCheck(seen, stillWaits);
      else void continueIfSignedIn(seen, stillWaits);
    }, SETTLE_MS);
  }

  async function continueIfSignedIn(seen: SeenPage, stillWaits: () => boolean): Promise<void> {
    if (isContinuing || isWorking() || !browser.isBrowserPanelVisible()) return;
    const { url, title } = filledIn(seen);
    if (browserPageLooksLikeAuthentication(url, title)) return;
    const { currentTaskId, taskRestoreEpoch, currentTaskCommand, currentExecution } = task.snapshot();
    const sites = currentExecution?.signInSites;
    if (sites && !sites.some((site) => isWithinDomain(webHost(url), site))) return;
    const key = [currentTaskId, taskRestoreEpoch, browser.snapshot().activeBrowserViewId, url].join(':');
    if (key === lastContinuation) return;
    isContinuing = true;
    // While the page still asks for a password or a code, going on would load it anew under the person's hands. An address
    // such as "/verify" or "/konto" doesn't tell that, so the page itself is looked at.
    if (!(await asksToSignIn()) && stillWaits()) {
      lastContinuation = key;
      const command = currentTaskCommand || 'Continue the current task';
      await page.turns.runAgentTurn(command, loginContinuationOptions()).catch(reportError);
    }
    isContinuing = false;
  }

  async function asksToSignIn(): Promise<boolean> {
    const activeBrowserPageId = browser.snapshot().activeBrowserViewId ?? '';
    const body = { activeBrowserPageId };
    const reply = await window.OrvanApi.json('/api/agent-turn/signing-in', { method: 'POST', body }).catch(
      () => null,
    );
    return reply?.isSigningIn === true;
  }

  function loginContinuationOptions(): TaskTurnOptions {
    const workflowId = task.snapshot().currentExecution?.recordedWorkflowId;
    return {
      continuation: 'login_complete',
      // The user has not asked again.
      suppressInitialUserMessage: true,
      preserveBrowser: true,
      ...(workflowId && {
        execute: (signal: AbortSignal, { taskId }: LocalTurnContext) =>
          replayAfterLogin(page, workflowId, { signal, pageId: page.stores.taskTabs.nativeIdFor(taskId) }),
      }),
    };
  }

  /**
   * Goes on with the task when the person has come back from the sign-in that the answer on screen asked for.
   */
  function goOnWithConnectedTask(taskId: string): void {
    const { currentTaskId, currentExecution: waiting, currentTaskCommand } = task.snapshot();
    const command = waiting?.executableCommand || currentTaskCommand;
    const asksForIt = isAppSignIn(waiting) && !membersOf(waiting).mcpAuthorization;
    if (currentTaskId !== taskId || !command || !asksForIt || isWorking()) return;
    void page.turns.runAgentTurn(command, loginContinuationOptions()).catch(reportError);
  }

  /** Takes the approval back when its page has turned into a sign-in meanwhile. */
  function reconcileApprovalWithAuthenticationPage(seen: SeenPage): void {
    const { currentExecution: waiting, currentTaskCommand } = task.snapshot();
    // Only a step on a page names one. A file or a connected app waits for no sign-in beside it.
    if (seen.loading || waiting?.reason !== 'permission_required' || !waiting.url) return;
    if (!page.browser.selectedTaskOwnsSurface() || isWorking()) return;
    // What was approved has led there, and the agent itself asks for the sign-in.
    if (feature('proposals').decision({ permission: membersOf<unknown>(waiting.permission) })) return;
    const { url, title } = filledIn(seen);
    if (!isWebUrl(url) || !browserPageLooksLikeAuthentication(url, title)) return;

    const loginService = authenticationServiceForBrowserUrl(url);
    const message = `Finish signing in to ${loginService}. The prepared action has not been approved or sent.`;
    const { permission: _permission, approvalPreview: _preview, ...kept } = waiting;
    const asked = {
      reason: 'browser_login_required',
      needsLogin: true,
      needsUserInput: true,
      loginService,
    } as const;
    const execution = { ...kept, ...asked, ok: false, url, title, message };
    const result: TaskResult = {
      ok: false,
      mode: 'agent_turn',
      status: 'needs_input',
      assistantMessage: message,
      executableCommand: waiting.executableCommand || currentTaskCommand,
      execution,
    };
    browser.resources.browserPreparedExecutions.add(execution);
    page.turns.renderResult(result);
    const output = JSON.stringify({ execution }, null, 2);
    window.OrvanRenderer.surfaceState('task-result').patch('output', { children: output });
    void page.history.saveCurrentTaskHistory(result).catch(() => null);
  }

  return {
    loginContinuationOptions,
    reconcileApprovalWithAuthenticationPage,
    scheduleLoginContinuationCheck: (seen) => scheduleCheck(seen, watchWait()),
    completeOAuthCallback: (callback, tab) =>
      completeOAuthCallback(page, callback, tab, goOnWithConnectedTask),
  };
}

/** Goes on with a recorded automation by replaying it, without asking the agent again. */
async function replayAfterLogin(
  page: PageParts,
  workflowId: string,
  where: { readonly signal: AbortSignal; readonly pageId: string },
): Promise<TaskResult> {
  const replayed = { action: 'recorded_workflow_replay', workflowId } as const;
  try {
    const { taskResult } = await page.recording.replayRecordedWorkflow(workflowId, where);
    if (taskResult.execution?.needsLogin) throw new Error(ASKED_AGAIN);
    return taskResult;
  } catch (failure) {
    where.signal.throwIfAborted();
    const detail = errorMessage(failure) || 'The saved automation could not be replayed after login.';
    return {
      ok: false,
      mode: 'agent_turn',
      status: 'blocked',
      assistantMessage: detail,
      planSteps: [{ title: 'Retry the original request', detail, status: 'blocked' }],
      execution: {
        ...replayed,
        ok: false,
        reason: 'recorded_workflow_replay_failed',
        retryable: failureFacts(failure).retryable !== false,
      },
    };
  }
}

/** A provider's sign-in has ended in a tab: leads back to the task or page that began it. */
async function completeOAuthCallback(
  page: PageParts,
  callback: OAuthCallback,
  { id: pageId, loadState }: Parameters<SignIn['completeOAuthCallback']>[1],
  goOn: (taskId: string) => void,
) {
  const { provider } = callback;
  if (provider !== 'connected_provider' && provider !== 'google_workspace') return false;
  const { browser } = page.stores;
  const { browserLinkReturnTasks, browserLinkReturnPages, openingSignIns } = browser.resources;
  await Promise.allSettled(openingSignIns);
  const taskId = browserLinkReturnTasks.get(pageId);
  const openerId = browserLinkReturnPages.get(pageId);
  if (provider === 'connected_provider') sendPageEvent('mcp-refresh');
  page.browserEvents.tell('authorizationEnded', { callback, pageId, openerId });

  /** Shows what the sign-in was begun from. */
  const goBack = async () =>
    taskId ? page.browser.openTaskDocument(taskId) : page.browser.openExistingBrowserPage(openerId ?? '');
  const isActive = browser.snapshot().activeBrowserViewId === pageId;
  if (!callback.ok) {
    if (isActive) showSignInFailure();
    return true;
  }

  if (provider === 'google_workspace') answerOtherTasks(page, taskId);
  // Begun on Home, which is no page.
  if (!taskId && !openerId) {
    if (isActive) await page.browser.openExistingBrowserPage(HOME_TAB_ID);
    return page.browser.closeOpenBrowserPage(pageId);
  }
  if (!taskId && !browser.listedPage(openerId)) return true;
  browserLinkReturnTasks.delete(pageId);
  if (isActive) await goBack();
  await page.browser.closeOpenBrowserPage(pageId);
  if (taskId && waitsForSignIn(taskId, provider))
    feature('taskInput').submitResult({ confirmed: true }, taskId);
  else if (taskId && provider === 'connected_provider') goOn(taskId);
  return true;

  function showSignInFailure(): void {
    const [title, detail] = OAUTH_FAILURES[callback.reason ?? 'error'];
    const authorizationRecovery =
      taskId || openerId
        ? { title, detail, retryLabel: taskId ? 'Return to task' : 'Return to app', onRetry: leave }
        : { title, detail: `${detail} Return to Connections in the app to continue.` };
    page.browser.showEmbeddedBrowserError('', detail, { authorizationRecovery, loadState });
  }

  async function leave(): Promise<void> {
    await goBack();
    await page.browser.closeOpenBrowserPage(pageId);
    // The app may have been connected elsewhere, which ends this sign-in. Else the task asks for a new one.
    if (taskId && callback.reason !== 'cancelled') goOn(taskId);
  }
}

function waitsForSignIn(taskId: string, provider: string): boolean {
  return feature('taskInput').describe(taskId)?.options.authorizationProvider === provider;
}

/**
 * Answers the tasks that wait for Google's sign-in. That is one for all, and a later one ends those that
 * other tasks had begun.
 */
function answerOtherTasks({ stores }: PageParts, taskId: string | undefined): void {
  for (const other of stores.taskTabs.pages()) {
    if (other.taskId !== taskId && waitsForSignIn(other.taskId, 'google_workspace'))
      feature('taskInput').submitResult({ confirmed: true }, other.taskId);
  }
}
