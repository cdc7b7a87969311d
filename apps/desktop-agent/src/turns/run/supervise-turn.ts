import { DEFAULT_ENTRY_SURFACE } from '#shared/turns/request.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { AgentExecutionSnapshot } from '#shared/turns/running.ts';
import { isOutcomeUnknown } from '../../execution/failure.ts';
import { raceRequestCancellation } from '../../execution/request-cancellation.ts';
import { withExecutionWatchdog } from '../../execution/watchdog.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { TurnRequest } from '../inputs/turn-request.ts';
import { commitThread } from '../thread/commit-thread.ts';
import { type AnswerStreamOptions, createAnswerStream } from './answer-stream.ts';
import { failedTurn } from './failed-turn.ts';
import { createTurnDeeds } from './keep-deeds.ts';
import { createDraftKeeper } from './keep-draft.ts';
import { createTurnSettlement } from './settle-turn.ts';
import type { Turn } from './turn.ts';
import { createTurnOrder } from './turn-order.ts';
import { passTurnStages, type TurnOutcome } from './turn-stages.ts';

export interface AgentTurnCall extends Pick<AnswerStreamOptions, 'clock' | 'pushProgress'> {
  readonly request: TurnRequest;
}

/** How a turn ended, or the one that runs already under its name. */
export type AgentTurnReply =
  { readonly result: AgentTurnResult } | { readonly running: AgentExecutionSnapshot | null };

export type SuperviseTurn = (call: AgentTurnCall) => Promise<AgentTurnReply>;

/**
 * Supervises turns: registers each once, watches it for stalls and ends it once. A failure that the caller must hear of
 * by itself is thrown after the turn was settled.
 */
export function createTurnSupervisor(services: RuntimeServices): SuperviseTurn {
  const { agentTurnExecutions, tabAssistants, rootDir } = services;
  const settleTurn = createTurnSettlement(services);
  const keepDrafts = createDraftKeeper(services);
  const takePlace = createTurnOrder();

  return async (call) => {
    const { threadId, turnId, entrySurface, message } = call.request;
    const surfaceId = entrySurface ?? DEFAULT_ENTRY_SURFACE;
    const { entry, created } = agentTurnExecutions.start(threadId, turnId, surfaceId);
    if (!created) return { running: agentTurnExecutions.snapshot(threadId, turnId) };
    const reply = services.proposals.hear(threadId, message, { turnId });
    const { isFree, leave } = takePlace(call.request);
    try {
      // Who is stopped meanwhile need not wait any longer.
      if (isFree) await raceRequestCancellation(entry.controller.signal, () => isFree).catch(() => {});
      return { result: await run(begin(call, entry, reply)) };
    } finally {
      leave();
    }
  };

  async function run(turn: Turn): Promise<AgentTurnResult> {
    let outcome: TurnOutcome;
    try {
      outcome = await watch(turn);
    } catch (error) {
      return await fail(turn, error);
    } finally {
      turn.reply.end(false);
    }
    return complete(turn, outcome);
  }

  function begin(
    { request, clock, pushProgress }: AgentTurnCall,
    execution: Turn['execution'],
    reply: Turn['reply'],
  ): Turn {
    const { threadId, turnId, privateSession } = request;
    const { signal } = execution.controller;
    const threads = privateSession ? services.privateThreadStates : services.threadStates;
    // One that was stopped in the line must not take the thread from the turn that has it.
    const thread = signal.aborted
      ? threads.captureTurn(threadId, turnId)
      : threads.beginTurn(threadId, turnId);
    const keepDraft = privateSession ? undefined : keepDrafts(threadId, turnId);
    const answer = createAnswerStream({ execution, clock, pushProgress, keepDraft }, services);
    const { todoId, displayMessage: message, taskHistory } = request;
    const tellTodo = privateSession
      ? undefined
      : services.todoTurns.begin({ threadId, todoId, message, previous: taskHistory.result });
    const turn = {
      request,
      threadId,
      turnId,
      privateSession,
      execution,
      signal,
      thread,
      clock,
      answer,
      reply,
      tellTodo,
    };
    return { ...turn, deeds: createTurnDeeds(turn, services) };
  }

  function watch(turn: Turn): Promise<TurnOutcome> {
    const { threadId, turnId, privateSession, execution, request } = turn;
    const watchdog = {
      controller: execution.controller,
      id: `${threadId}:${turnId}`,
      rootDir,
      privateSession,
      onProgress: () => void agentTurnExecutions.progress(execution),
      onDeed: turn.deeds.begin,
      onStall: ({ stage, idleMs }: { stage: string; idleMs: number }) =>
        runtimeLog.warn('agent-turn:stalled', { threadId, streamTurnId: turnId, stage, idleMs }),
    };
    return withExecutionWatchdog(watchdog, async () => {
      await tabAssistants.bindTabAssistantTurn({
        activePageContext: request.activePageContext,
        activeBrowserPageId: request.activeBrowserPageId ?? '',
        threadId,
        privateSession,
      });
      return passTurnStages(turn, services);
    });
  }

  async function complete(turn: Turn, { result, text, thread, afterwards = [] }: TurnOutcome) {
    const { threadId, turnId, privateSession } = turn;
    function withState(historyPersisted: boolean): AgentTurnResult {
      if (!thread) return result;
      const state = { threadId, turnId, privateSession, executionState: 'terminal' } as const;
      return { ...result, serverState: { ...state, historyPersisted, ...thread } };
    }
    // Who reads it later has to know as well what still waits for a sign-in.
    const historyPersisted = await settleTurn(turn, withState(!privateSession), text);
    services.backgroundJobs.enqueue(afterwards);
    return withState(historyPersisted);
  }

  async function fail(turn: Turn, error: unknown): Promise<AgentTurnResult> {
    const { result, isAnswer } = failedTurn(error, turn.signal, turn.answer.written());
    // Nothing may resume an operation that has perhaps happened.
    if (isOutcomeUnknown(error)) {
      await commitThread(turn.thread, { pendingTask: null }, turn, services).catch(() => {});
    }
    await settleTurn(turn, result);
    if (!isAnswer) throw error;
    return result;
  }
}
