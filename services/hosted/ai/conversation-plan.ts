import type { AnyFacts } from '#shared/ai/operations.ts';
import {
  type PlannedAnswer,
  plannedAnswerContextHash,
  plannedAnswerRequestHash,
  validPlannedAnswer,
} from '#shared/ai/planned-answer.ts';
import type { WrittenReply } from '#shared/ai/replies/replies.ts';
import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { ExecutionRoute, PlannedTask, PlannedTurn, TaskInputs } from '#shared/turns/plan.ts';
import type { OperationResult } from './operation.ts';

/** What the application reads of a plan, and of the records in it. A task goes on with the inputs of its action. */
export type PlanMembers = {
  readonly [Name in keyof PlannedTurn]?: Name extends NamedRecord ? MembersOf<PlannedTurn[Name]> : unknown;
};
type NamedRecord = 'goal' | 'source_requests' | 'context_resolution' | 'provider_selection';
type MembersOf<Value> = { readonly [Name in keyof NonNullable<Value>]?: unknown };

export type PlanResult = OperationResult<WrittenReply<'planConversationTurn'>>;

/** What a turn is about to do, with the members that the application reads of it. */
export interface ConversationPlan {
  readonly status: 'ready' | 'needs_input' | 'chat' | 'unsupported';
  readonly action: ActionName;
  /** What the action needs to know. */
  readonly task?: TaskInputs;
  readonly service?: unknown;
  readonly effect?: unknown;
  readonly outcome?: unknown;
  readonly details?: PlanMembers;
}

export function conversationPlan(plan: ConversationPlan): JsonRecord {
  const { status, action, task, service = null, effect = 'none', outcome = '', details } = plan;
  const told: MembersOf<PlannedTask> = { service, description: outcome };
  return {
    status,
    action,
    task: { ...told, ...task, action },
    goal: { service, effect, outcome },
    relationship: 'new_task',
    request_kind: 'information',
    risk: effect,
    missing_fields: [],
    assistant_message: '',
    requires_current_data: false,
    requires_private_data: false,
    use_evidence_cache: false,
    source_requests: {},
    ...details,
  } satisfies PlanMembers;
}

/** A plan that does nothing, and tells the person why. */
export function refusedPlan(reason: string): PlanResult {
  const details = { assistant_message: reason };
  return {
    result: { ok: true, data: conversationPlan({ status: 'unsupported', action: 'unsupported', details }) },
  };
}

/** Answers the message together with its plan, so that the application need not ask again. */
export function answeredPlan(facts: unknown, text: string, more: PlanMembers = {}): PlanResult {
  const { message, conversationMessages }: AnyFacts = membersOf(facts);
  const conversation = listOf(conversationMessages);
  const answer = text.trim();
  const data = conversationPlan({
    status: 'ready',
    action: 'direct_answer',
    details: { ...more, inline_answer: answer },
  });
  const inlineResult: PlannedAnswer = {
    schemaVersion: 2,
    requestHash: plannedAnswerRequestHash(message),
    contextHash: plannedAnswerContextHash(conversation),
    result: {
      ok: true,
      source: 'planner_inline',
      model: null,
      data: {
        answer,
        needs_browser: false,
        needs_input: false,
        needs_research: false,
        requires_current_data: false,
        result_format: 'text',
        followUpSuggestions: [],
        sources: [],
      },
    },
  };
  // The application asks for a longer answer separately, and sends this plan along: see `answerFromPlan`.
  if (!validPlannedAnswer(inlineResult, textOf(message), conversation)) return { result: { ok: true, data } };
  const settled = {
    execution_route: 'direct_answer' satisfies ExecutionRoute,
    context_resolution: { evidence_basis: 'stable_knowledge' },
  } satisfies PlanMembers;
  return { result: { ok: true, data: { ...data, ...settled }, inlineResult }, snapshots: [answer] };
}
