import { isUserStoppedResult } from '#shared/tasks/stopped-result.ts';
import { withTurnAgent } from '#shared/turns/turn-agent.ts';
import type { TaskTabSnapshot } from '../../../../contracts/globals/task-tabs.ts';
import type { TaskExecutionCollaborators } from '../../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { askedStep } from '../../answers/approvals/pending-approval.ts';
import { withAnswer } from '../../conversation/messages/with-answer.ts';
import { agentOfTurn } from '../agent-turn-request.ts';
import type { TurnParts } from '../turn/turn-types.ts';
import type { DocumentStorage } from './document-storage.ts';
import type { DocumentTurn } from './open-document-turn.ts';

type Phase = 'normalizing' | 'conversation' | 'saving' | 'projecting';

/** Keeps how a document turn ended. An answer that has come is not lost to a failure in keeping or showing it. */
export function createDocumentSettlement(
  page: TaskExecutionCollaborators,
  parts: TurnParts,
  storage: DocumentStorage,
) {
  const { taskTabs, presentation, resultFormat, billing, conversation, taskLifecycle, history } = page;

  return async function settle(turn: DocumentTurn, outcome: TaskResult): Promise<TaskResult> {
    let phase: Phase = 'normalizing';
    let result =
      turn.record.cancelled && !isUserStoppedResult(outcome)
        ? parts.stoppedTaskResult(turn.execution)
        : outcome;
    try {
      turn.record.stopResponse();
      result = withAgentDetails(turn, withTurnAgent(result, agentOfTurn(turn)));
      result = resultFormat.normalizeUserFacingResult(result);
      result = await billing.resolveAskBillingResult(result);
      phase = 'conversation';
      const settled = settledSnapshot(turn, result);
      phase = 'saving';
      await storage.store(turn, settled);
      phase = 'projecting';
      const isShown = await storage.project(turn);
      if (isShown && !turn.options.execute) page.continueWorkflowRun?.(result, turn.taskId);
    } catch (failure) {
      report(turn, phase, failure);
      await keepAnyway(turn, result, phase);
    }
    return result;
  };

  /** The result with the agent that was asked, also where the runtime names nobody. */
  function withAgentDetails({ options, execution: asked }: DocumentTurn, result: TaskResult): TaskResult {
    const contract = presentation.createPresentationContract({ execution: asked });
    const execution = result.execution && presentation.applyPresentationContract(result.execution, contract);
    const named = { ...result, execution: execution ?? result.execution };
    const details = { agentBrief: options.agentBrief, visibility: options.agentDetails, asked };
    return presentation.applyAgentDetails(named, details) ?? named;
  }

  function settledSnapshot(turn: DocumentTurn, result: TaskResult): TaskTabSnapshot {
    const stored: TaskTabSnapshot = taskTabs.get(turn.taskId)?.snapshot ?? turn.entry;
    const text = conversation.resultConversationMessage(result).trim();
    const messages = (stored.messages ?? turn.entry.messages).filter((message) => !message.transient);
    return {
      ...stored,
      result,
      messages: withAnswer(messages, text, askedStep(turn.displayText, history.historySafeResult(result))),
      streamingText: '',
      updatedAt: new Date().toISOString(),
      presentation:
        taskLifecycle.taskPresentationContract(result, stored.presentation) ?? stored.presentation,
    };
  }

  async function keepAnyway(turn: DocumentTurn, result: TaskResult, phase: Phase): Promise<void> {
    const kept = {
      ...(taskTabs.get(turn.taskId)?.snapshot ?? turn.entry),
      result,
      streamingText: '',
      settlementFailure: { phase },
      updatedAt: new Date().toISOString(),
    };
    await storage.store(turn, kept).catch(() => undefined);
    await storage.project(turn).catch(() => undefined);
  }
}

function report({ taskId, turnId }: DocumentTurn, phase: Phase, failure: unknown): void {
  const errorType = failure instanceof TypeError ? 'TypeError' : 'Error';
  const event = 'document_turn_settlement_failed';
  console.error(JSON.stringify({ event, taskId, turnId, phase, errorType }));
}
