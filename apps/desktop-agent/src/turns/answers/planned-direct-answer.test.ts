/*
 * Checks when an answer that came with a plan may be shown without asking again. `answeredPlan`
 * builds a planner reply that passes each condition, and the tests then spoil one thing at a time,
 * either in the context of the turn or in the plan. `isShown` reduces the outcome to whether an
 * answer came back.
 */
import { expect, test } from 'vitest';

import { plannedAnswerContextHash, plannedAnswerRequestHash } from '#shared/ai/planned-answer.ts';
import { parseReply } from '#shared/ai/replies/replies.ts';
import type { PlannerReply } from '../../planner/conversation/plan-conversation-turn.ts';
import { type DirectAnswerContext, plannedDirectAnswer } from './planned-direct-answer.ts';

const message = 'Why is the sky blue?';
const answer = 'Air scatters blue light most, says https://sky.test';

/**
 * `isResearched` switches the fields that must agree with each other, such as
 * `requires_current_data`, `public_research` and `evidence_basis`. The `changes` come last and
 * touch the plan alone, so they can make it contradict the result. The padded `inline_answer`
 * still matches, as it is trimmed before the comparison.
 */
function answeredPlan(isResearched = false, changes: object = {}) {
  const data = {
    status: 'ready',
    action: 'direct_answer',
    task: { action: 'direct_answer' },
    execution_route: 'direct_answer',
    goal: { effect: 'none' },
    risk: 'none',
    requires_current_data: isResearched,
    requires_private_data: false,
    use_evidence_cache: false,
    source_requests: { public_research: isResearched, private_read: null },
    missing_fields: [],
    inline_answer: ` ${answer} `,
    context_resolution: { evidence_basis: isResearched ? 'current_facts' : 'stable_knowledge' },
    ...changes,
  };
  const result = {
    ok: true,
    source: isResearched ? 'planner_researched' : 'planner_inline',
    model: null,
    data: {
      answer,
      needs_browser: false,
      needs_input: false,
      needs_research: false,
      requires_current_data: isResearched,
      result_format: 'text',
      followUpSuggestions: [],
      sources: isResearched ? [{ title: 'Sky', url: 'https://sky.test', supports: [] }] : [],
    },
  };
  // The hashes tie the answer to this message and to an empty conversation. Another question or an
  // earlier message therefore makes it unusable.
  const inlineResult = {
    schemaVersion: 2,
    requestHash: plannedAnswerRequestHash(message),
    contextHash: plannedAnswerContextHash([]),
    result,
  };
  return parseReply('planConversationTurn', { ok: true, data, inlineResult });
}

/**
 * The context is spread last, so a case can replace the message too.
 */
const isShown = (plan: PlannerReply, context: Partial<DirectAnswerContext> = {}) =>
  plannedDirectAnswer(plan, { message, ...context }) !== null;

test('an answer that needs nothing else is shown at once', () => {
  expect(plannedDirectAnswer(answeredPlan(), { message })).toMatchObject({ data: { answer } });
  expect(isShown(answeredPlan(true))).toBe(true);
});

// The `routingPlan` case passes a plan that is ready but opens an address: it is judged in place
// of the plan in the reply.
test.each([
  { pendingTask: { action: 'send_email' as const } },
  { screenContext: { width: 1 } },
  { pageEvidence: { visibleText: 'Open until six' } },
  { sourceWebsiteUrl: 'https://shop.test' },
  { message: 'Another question' },
  { conversationMessages: [{ role: 'user', text: 'Before' }] },
  { routingPlan: { status: 'ready' as const, action: 'open_url' as const } },
])('but not where %o counts', (context) => {
  expect(isShown(answeredPlan(), context)).toBe(false);
});

test('what was researched does not answer a question about a page either', () => {
  expect(isShown(answeredPlan(true), { pageEvidence: { visibleText: 'Open until six' } })).toBe(false);
  expect(isShown(answeredPlan(true), { sourceWebsiteUrl: 'https://shop.test' })).toBe(false);
});

// Each case breaks one condition of a plan that was not researched. An undefined
// `requires_private_data` fails because an explicit false is demanded, and null `missing_fields`
// because an empty array is. `requires_current_data`, `public_research` and `current_facts` would
// each suit a researched answer, but not this one.
test.each([
  { status: 'needs_input' },
  { task: null },
  { goal: { effect: 'state_change' } },
  { requires_current_data: true },
  { requires_private_data: undefined },
  { source_requests: { private_read: 'inbox' } },
  { source_requests: { public_research: true } },
  { task_plan: { steps: [] } },
  { missing_fields: null },
  { inline_answer: 'Something else' },
  { context_resolution: { evidence_basis: 'current_facts' } },
])('nor when the plan says %o', (changes) => {
  expect(isShown(answeredPlan(false, changes))).toBe(false);
});
