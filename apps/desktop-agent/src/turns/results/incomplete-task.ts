import { BRAND_NAME } from '#shared/brand-config.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';

/** What the person is told who goes on with a task that was not kept whole. */
export function incompleteTask(planned: PlannedTurn): AgentTurnResult {
  const reason = 'task_not_kept';
  return {
    ok: false,
    status: 'needs_input',
    reason,
    assistantMessage: `Your task had something in it that looks like a secret, such as a password, which is not kept when ${BRAND_NAME} closes. Please give me the whole task again.`,
    details: { data: planned },
    execution: { ok: false, action: 'direct_answer', reason, presentation: 'conversation' },
  };
}
