import { isFilledText, membersOf, textOf } from '#shared/checks.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import { plannedDirectAnswer } from '../answers/planned-direct-answer.ts';
import type { AgentTurnCore, AgentTurnOptions } from './types.ts';

export interface AgentTurnCoreTools {
  readonly ai: HostedAI;
}

/** So far it answers what the planner can answer by itself. */
export function createAgentTurnCore({ ai }: AgentTurnCoreTools): AgentTurnCore {
  async function runAgentTurn(_runtime: unknown, options: AgentTurnOptions): Promise<AgentTurnResult> {
    const { message, conversationMessages, activePageContext, pendingTask } = options;
    const plan = await ai.planConversationTurn({
      message,
      conversationMessages,
      activePageContext,
      pendingTask,
    });
    const answer = plannedDirectAnswer(plan, options);
    const text = textOf(membersOf(answer?.data).answer || membersOf(plan.data).assistant_message);
    return isFilledText(text) ? conversationResult(text) : unavailable();
  }

  return Object.freeze({
    runAgentTurn,
    runKnownAction: unavailableWork,
    runApprovedSandboxPlan: unavailableWork,
    runProvidedSandboxPlan: unavailableWork,
    runTaskPlanContinuation: unavailableWork,
    pendingTaskForExecution: (_execution, pendingTask) => pendingTask,
  } satisfies AgentTurnCore);
}

function conversationResult(text: string): AgentTurnResult {
  return {
    ok: true,
    mode: 'chat',
    status: 'completed',
    assistantMessage: text,
    execution: { ok: true, action: 'direct_answer', presentation: 'conversation', message: text },
  };
}

function unavailable(): AgentTurnResult {
  const message = 'This request cannot be carried out yet.';
  return {
    ok: false,
    mode: 'agent_turn',
    status: 'blocked',
    assistantMessage: message,
    execution: { ok: false, action: 'unsupported', reason: 'unsupported', message },
  };
}

async function unavailableWork(): Promise<never> {
  throw new Error('This cannot be carried out yet.');
}
