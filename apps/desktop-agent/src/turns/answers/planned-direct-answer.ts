import { validPlannedAnswer } from '#shared/ai/planned-answer.ts';
import type { Answer } from '#shared/ai/replies/answers.ts';
import { parseReply } from '#shared/ai/replies/replies.ts';
import { membersOf, textOf, type Unread } from '#shared/checks.ts';
import { type PlannedTurn, parsePlannedTurn } from '#shared/turns/plan.ts';
import type { PlannerReply } from '../../planner/conversation/plan-conversation-turn.ts';

/** What the turn is about besides its message. */
export interface DirectAnswerContext {
  message: string;
  conversationMessages?: readonly unknown[];
  pendingTask?: unknown;
  screenContext?: unknown;
  /** What was read from the page that the user is looking at. */
  pageEvidence?: unknown;
  sourceWebsiteUrl?: string | null;
  /** The plan as this device changed it. */
  routingPlan?: PlannedTurn | null;
}

/**
 * The answer that came with a plan, when it may be shown at once: it must answer this very message from general
 * knowledge or public research, and nothing may be left that the device would have to read or do.
 */
export function plannedDirectAnswer(
  { ok, data, inlineResult }: PlannerReply,
  context: DirectAnswerContext,
): Answer | null {
  const { message, conversationMessages, pendingTask, screenContext, pageEvidence, sourceWebsiteUrl } =
    context;
  const result = membersOf(membersOf(inlineResult).result);
  const isResearched = result.source === 'planner_researched';
  const isUsable =
    ok === true &&
    validPlannedAnswer(inlineResult, message, conversationMessages) &&
    !pendingTask &&
    !screenContext &&
    // An answer written without the page does not answer a question about it.
    !pageEvidence &&
    !sourceWebsiteUrl &&
    asksOnlyForAnswer(context.routingPlan ?? parsePlannedTurn(data), isResearched) &&
    membersOf(result.data).answer === textOf(membersOf(data as Unread<PlannedTurn>).inline_answer).trim();
  return isUsable ? parseReply('answerWithOpenAI', result) : null;
}

function asksOnlyForAnswer(plan: PlannedTurn, isResearched: boolean): boolean {
  const { public_research, private_read } = plan.source_requests ?? {};
  return (
    plan.status === 'ready' &&
    plan.action === 'direct_answer' &&
    plan.task?.action === 'direct_answer' &&
    plan.execution_route === 'direct_answer' &&
    plan.goal?.effect === 'none' &&
    plan.risk === 'none' &&
    plan.requires_current_data === isResearched &&
    plan.requires_private_data === false &&
    plan.use_evidence_cache === false &&
    Boolean(public_research) === isResearched &&
    !textOf(private_read || '').trim() &&
    !plan.task_plan &&
    Array.isArray(plan.missing_fields) &&
    plan.missing_fields.length === 0 &&
    plan.context_resolution?.evidence_basis === (isResearched ? 'current_facts' : 'stable_knowledge')
  );
}
