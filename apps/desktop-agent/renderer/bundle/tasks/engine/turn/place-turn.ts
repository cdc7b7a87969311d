import { isRecord } from '#shared/checks.ts';
import { isUserStoppedResult } from '#shared/tasks/stopped-result.ts';
import type { TaskExecutionCollaborators } from '../../../../contracts/tasks/task-execution-collaborators.ts';
import type { LaunchLease } from '../../../../contracts/tasks/task-session.ts';
import type { TaskResult, TaskTurnOptions } from '../../../../contracts/tasks/task-turn.ts';
import { registry } from '../../../core/registry.ts';
import { isCurrentPreTaskLaunch } from '../../session/pre-task-launch.ts';
import { showDraftHeader } from '../draft-header.ts';
import { watchTabOnScreen } from '../tab-on-screen.ts';
import { turnPage } from './turn-page.ts';
import type { PlacedTurn, TurnParts } from './turn-types.ts';

export interface TurnRequest {
  readonly message: string;
  readonly options: TaskTurnOptions;
  readonly lease: LaunchLease | null;
}

/**
 * What became of a message: a turn with its place, a result before anything is shown (by an automation of the user's,
 * or because something newer has the page), or a task that was left. While its first turn waits the user may turn to
 * another one: then it goes on without the view.
 */
export type TurnPlacement =
  | { readonly turn: PlacedTurn }
  | { readonly ended: TaskResult | null | undefined }
  | { readonly isLeft: true };

const OVERTAKEN = { ended: null };
const LEFT = { isLeft: true } as const;
/**
 * How long the search for a fitting automation may take. A runtime that does not answer must not keep the message off
 * the screen.
 */
const LONGEST_MATCH_MS = 1_000;

/** Decides what a message is: the next turn of the task on screen, or the first of a new one. */
export function createTurnPlacement(page: TaskExecutionCollaborators, parts: TurnParts) {
  const { taskSessionState: session, taskTabs, conversation, presentation, recording } = page;

  async function placeTurn({ message, options: given, lease }: TurnRequest): Promise<TurnPlacement> {
    const displayText = parts.redactSensitiveMessage(given.displayMessage || message);
    const isFollowUp = continuesTask(given);
    const isLaunchCurrent = () => !lease || isCurrentPreTaskLaunch(session, lease);
    const { sessionEpoch: epochBefore } = session.snapshot();
    const hasTurnedAway = watchTabOnScreen(page);

    if (!isFollowUp && !given.execute && !given.activePageContext && !given.privateSession) {
      const workflow = await Promise.race([
        recording.recordedWorkflowLaunchMatch(displayText),
        new Promise<null>((resolve) => setTimeout(resolve, LONGEST_MATCH_MS, null)),
      ]);
      if (!isLaunchCurrent()) return OVERTAKEN;
      // The conversation on screen is another one by now.
      if (session.snapshot().sessionEpoch !== epochBefore || hasTurnedAway()) return LEFT;
      if (workflow) return { ended: await recording.runRecordedWorkflow(workflow, sameSubmission(given)) };
    }

    const brief = given.agentDetails === 'hidden' ? null : (given.agentBrief ?? null);
    const execution = turnExecution(isFollowUp, given, brief);
    clearQuestions(isFollowUp, execution);
    if (brief) {
      parts.setTaskAgentName(execution?.agentName);
      registry.getFeature('agentPreferences')?.render(execution?.agentBrief);
    }

    const { sessionEpoch, currentTaskRevision } = session.snapshot();
    const epoch = sessionEpoch + 1;
    const usedPage = turnPage(page, given);
    session.patch({
      sessionEpoch: epoch,
      currentTaskRevision: isFollowUp ? currentTaskRevision + 1 : 1,
      currentTaskCommand: parts.redactSensitiveMessage(message),
      currentExecution: execution,
      liveExecutionActivity: [],
    });
    if (execution?.personalAgentDraftId) showDraftHeader();
    const privateSession = isFollowUp ? page.taskPrivacy.isCurrent() : startsPrivate(given, usedPage.url);

    if (!isFollowUp && !usedPage.keepsBrowser) {
      await page.browserNavigationActions.closeInAppBrowser({
        preserveRendererCanvas: given.fromHome === true,
      });
      if (!isLaunchCurrent()) return OVERTAKEN;
      if (hasTurnedAway() || session.snapshot().sessionEpoch !== epoch) return LEFT;
    }
    const contract = presentation.createPresentationContract({ execution }) ?? null;
    return {
      turn: {
        message,
        options: given,
        displayText,
        isFollowUp,
        execution,
        contract,
        brief,
        page: usedPage,
        privateSession,
        epoch,
        lease,
      },
    };
  }

  function continuesTask({ continueTaskId, activePageContext }: TaskTurnOptions): boolean {
    const { currentTaskId, currentExecution } = session.snapshot();
    if (!currentTaskId) return false;
    const hasTab = taskTabs.get(currentTaskId) !== undefined;
    const { activeBrowserViewId } = page.browserSessionState.snapshot();
    return (
      (hasTab && continueTaskId === currentTaskId) ||
      conversation.conversationMessages().some(({ role }) => role === 'user') ||
      currentExecution?.presentation === 'conversation' ||
      (hasTab && activePageContext === true && taskTabs.ownerOfNative(activeBrowserViewId) === currentTaskId)
    );
  }

  function turnExecution(
    isFollowUp: boolean,
    { pendingExecution }: TaskTurnOptions,
    brief: PlacedTurn['brief'],
  ): PlacedTurn['execution'] {
    const seed = isRecord(pendingExecution) ? pendingExecution : null;
    const execution = isFollowUp ? takenOver(session.snapshot().currentExecution) : seed;
    if (!brief) return execution;
    return {
      ...execution,
      presentation: execution?.presentation ?? 'conversation',
      agentName: execution?.agentName || brief.agentName,
      agentBrief: brief as NonNullable<PlacedTurn['execution']>['agentBrief'],
    };
  }

  function clearQuestions(isFollowUp: boolean, execution: PlacedTurn['execution']): void {
    const isJobSearch = isFollowUp && Boolean(execution?.jobSearchState);
    page.taskLifecycle.clearTaskInteractions({
      // An agent's panel stays beside its conversation.
      preserveAgentPreferences: isJobSearch || (isFollowUp && Boolean(execution?.agentBrief)),
      preserveTaskInteractions: isJobSearch,
    });
    if (isJobSearch) showJobSearch(page, execution);
  }

  /** Whether the task is private. What begins on a private page is. */
  function startsPrivate({ privateSession }: TaskTurnOptions, pageUrl: string): boolean {
    const isOnPage = pageUrl !== '';
    return (
      privateSession === true || (isOnPage && page.browserNavigationActions.activeBrowserPageIsIncognito())
    );
  }

  return placeTurn;
}

export function showJobSearch(
  { taskView }: Pick<TaskExecutionCollaborators, 'taskView'>,
  execution: PlacedTurn['execution'],
): void {
  const state = isRecord(execution?.jobSearchState) ? execution.jobSearchState : {};
  taskView.renderJobSearchChat({ ...state, stage: 'searching' }, 'Working');
}

/**
 * What is known of the task. What the turn before did in the browser, the picture that it gave, or that it was stopped,
 * says nothing of this one.
 */
function takenOver(execution: PlacedTurn['execution']): PlacedTurn['execution'] {
  if (!execution) return execution;
  const { browserActionTrace: _trace, generatedImage: _picture, ...known } = execution;
  if (!isUserStoppedResult({ execution })) return known;
  const { state: _state, reason: _reason, message: _message, ...kept } = known;
  return kept;
}

/**
 * The options for an automation that runs in place of the message: it is counted once, and what waits for its task gets
 * this one.
 */
function sameSubmission(options: TaskTurnOptions) {
  const { suppressUserMessageCount, suppressInitialUserMessage, continuation, ...given } = options;
  const { userMessageId, onTaskCreated, todoId } = given;
  const isCounted = !suppressUserMessageCount && !suppressInitialUserMessage && !continuation;
  return { userMessageId, suppressUserMessageCount: !isCounted, onTaskCreated, todoId };
}
