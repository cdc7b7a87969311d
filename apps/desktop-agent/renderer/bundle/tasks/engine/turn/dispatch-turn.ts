/*
 * Gets a running turn answered and turns an answer, a stop, a letting go or a failure into one
 * outcome. The turn first waits for its own persistence and for the claim on its task session,
 * then its answer is followed through the hold while a page agent or the runtime works. The abort
 * signal and the cancelled mark of the turn's record together decide whether a broken-off turn
 * counts as stopped or goes on detached. Text that had already streamed is carried into stopped
 * results and handed on with answers of the runtime.
 */
import { createStoppedTaskResult, isStoppedElsewhere, stoppedAnswer } from '#shared/tasks/stopped-result.ts';
import { withDraft } from '#shared/turns/interrupted.ts';
import type { TaskExecutionCollaborators } from '../../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { brandText } from '../../../core/brand-text.ts';
import { registry } from '../../../core/registry.ts';
import { sendAgentTurnRequest } from '../agent-turn-request.ts';
import type { TurnHold } from './turn-hold.ts';
import { failedTurnResult } from './turn-results.ts';
import type { RunningTurn } from './turn-types.ts';

export interface TurnOutcome {
  readonly result: TaskResult;
  /** The page let go of the turn, which goes on in the runtime and is followed from there. */
  readonly isDetached?: boolean;
}

/** Has the turn worked out, by the runtime or by an agent of the page, while its answer is followed. */
export function createTurnDispatch(page: TaskExecutionCollaborators, hold: TurnHold) {
  const { taskSessionState: session, taskTabs, conversation } = page;

  async function dispatchTurn(turn: RunningTurn): Promise<TurnOutcome> {
    const begun = performance.now();
    const { result, isDetached } = await workOut(turn);
    // A detached turn has not ended, so it gets no timing. For the others requestMs also counts
    // the wait for persistence and for the claim.
    if (isDetached) return { result, isDetached };
    return { result: { ...result, clientTimings: { requestMs: Math.round(performance.now() - begun) } } };
  }

  async function workOut(turn: RunningTurn): Promise<TurnOutcome> {
    const { signal } = turn.scope.controller;
    await turn.persisted;
    const { taskId, privateSession, options } = turn;
    // A claim that rejects is swallowed, so it does not keep the turn from running.
    await page.bridge?.claimTaskSession?.(taskId, { privateSession }).catch(() => null);
    let isFollowed = false;
    try {
      // The turn may have been aborted during the two waits above. Throwing here, before the
      // answer is followed, makes it a stopped turn and not a detached one.
      signal.throwIfAborted();
      hold.followAnswer(turn);
      isFollowed = true;
      // The await is needed inside the try: without it a rejection of the agent would pass by the
      // catch below.
      if (options.execute) return { result: await hold.execute(turn, options.execute) };
      const result = await request(turn);
      // A request may also resolve after the turn was cancelled; its result is then replaced by a
      // stopped one.
      const isStopped = turn.record.cancelled || isStoppedElsewhere(result);
      return { result: isStopped ? stopped(turn) : withDraft(result, partialText(turn)) };
    } catch (failure) {
      // Asked first, because an abort also arrives here as an exception and would otherwise be
      // reported as a failure.
      if (signal.aborted) return abortedOutcome(turn, isFollowed);
      if (isFollowed) return failedOutcome(turn, failure);
      throw failure;
    }
  }

  function request(turn: RunningTurn): Promise<TaskResult> {
    const { url, pageId } = turn.page;
    return sendAgentTurnRequest(page, turn, {
      activePageContext: url !== '',
      activeBrowserPageId: pageId,
      activeBrowserUrl: url || null,
      sourceWebsiteUrl: url ? turn.siteUrl : null,
    });
  }

  function abortedOutcome(turn: RunningTurn, isFollowed: boolean): TurnOutcome {
    const { record, options, working } = turn;
    // Only a turn of the runtime can go on without the page. One run by options.execute ends as
    // stopped, as does a cancelled one.
    if (isFollowed && !record.cancelled && !options.execute) {
      hold.followFromRuntime(turn);
      return { result: working, isDetached: true };
    }
    return { result: stopped(turn) };
  }

  function failedOutcome({ epoch }: RunningTurn, failure: unknown): TurnOutcome {
    const hasPage = page.browserSessionState.snapshot().activeBrowserViewId !== null;
    const result = failedTurnResult(failure);
    const [step] = result.planSteps ?? [];
    // A newer turn raises the epoch, and its screen must not be covered by the notice for this
    // one.
    if (!hasPage && session.snapshot().sessionEpoch === epoch) {
      registry.getFeature('browserFallback')?.render({
        kind: 'status',
        state: 'interrupted',
        label: 'Task interrupted',
        title: brandText('{{BRAND_NAME}} restarted unexpectedly'),
        detail: `${step?.detail} ${brandText('{{BRAND_NAME}} is recovering automatically; retry when the task screen reloads.')}`,
      });
    }
    return { result };
  }

  function stopped(turn: RunningTurn): TaskResult {
    const message = stoppedAnswer(partialText(turn));
    return createStoppedTaskResult({ execution: turn.execution ?? turn.working.execution, message });
  }

  /** What had been written of the answer. */
  function partialText({ taskId, epoch }: RunningTurn): string {
    const { currentTaskId, sessionEpoch } = session.snapshot();
    // The transient message belongs to this turn only while both task and epoch still match;
    // otherwise the text kept in the task's tab is used.
    const isShown = currentTaskId === taskId && sessionEpoch === epoch;
    const shown = conversation.conversationMessages().find(({ transient }) => transient)?.text;
    return ((isShown && shown) || taskTabs.get(taskId)?.snapshot?.streamingText || '').trim();
  }

  return dispatchTurn;
}
