import { logFailure } from '#common/storage/storage-trouble.ts';
import { membersOf } from '#shared/checks.ts';
import { withDraft } from '#shared/turns/interrupted.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import { withTurnAgent } from '#shared/turns/turn-agent.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { Turn } from './turn.ts';
import { turnHistoryEntry } from './turn-history.ts';

type SettlementServices = Pick<
  RuntimeServices,
  'taskHistory' | 'agentTurnExecutions' | 'agentTurnResponseStreams'
>;

/**
 * Writes down how a turn ended, for the history, for pages that ask after it and for those that read its answer.
 * Tells whether the history has it. The one end of every turn, called once.
 */
export type SettleTurn = (turn: Turn, result: AgentTurnResult, text?: string) => Promise<boolean>;

export function createTurnSettlement(services: SettlementServices): SettleTurn {
  const { taskHistory, agentTurnExecutions, agentTurnResponseStreams } = services;

  return async (turn, ended, text = ended.assistantMessage ?? '') => {
    const { threadId, turnId, request } = turn;
    const { execution: earlier } = membersOf(request.taskHistory.result);
    const result = withDraft(withTurnAgent(ended, request, earlier), turn.answer.written());
    const { status } = result;
    const historyPersisted = await persistTerminalTurn(turn, result);
    await turn.deeds.settle(result);
    await turn.tellTodo?.(result);
    agentTurnExecutions.complete(turn.execution, { status, historyPersisted, result });
    agentTurnResponseStreams.complete(threadId, turnId, { status, text, updatedAt: Date.now() });
    return historyPersisted;
  };

  async function persistTerminalTurn(turn: Turn, result: AgentTurnResult): Promise<boolean> {
    if (turn.privateSession) return false;
    try {
      return await taskHistory.saveFinishedTurn(turnHistoryEntry(turn, result), turn.thread.isCurrent);
    } catch (error) {
      runtimeLog.info('agent-turn:history-persist-failed', {
        threadId: turn.threadId,
        streamTurnId: turn.turnId,
      });
      logFailure(error);
      return false;
    }
  }
}
