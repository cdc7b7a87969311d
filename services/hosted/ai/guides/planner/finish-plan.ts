// What the application is told to do, made of the plan that a model wrote.
import { isOneOf, type JsonRecord, textOf, withoutAbsent } from '#shared/checks.ts';
import { TASK_PLAN_SCHEMA_VERSION, type TaskPlanStep, validateTaskPlan } from '#shared/tasks/task-plan.ts';
import { isReadByOthers } from '#shared/turns/action-definitions.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import { STILL_AS_SHOWN } from '#shared/turns/proposal.ts';
import {
  answeredPlan,
  conversationPlan,
  type PlanMembers,
  type PlanResult,
  refusedPlan,
} from '../../conversation-plan.ts';
import { ACTION_GUIDES, ANSWER, type GuidedAction } from '../actions.ts';
import { UnfitReply } from '../guide.ts';
import { NOTHING_INSTEAD, ONLY_WRITTEN } from '../remarks.ts';
import { asAgreedTo, inPlaceOfCorrected, seemsToChange } from './beside-what-waits.ts';
import { connectSteps, type EarlierPlan, stepId } from './connect-steps.ts';
import { namesakesAmong, namesConnectedApp } from './connected-apps.ts';
import type { Facts } from './facts.ts';
import { asOfSeveral, earlierPlan, inPlaceOf, openStepsGoneOnWith, tasksGoneOnWith } from './gone-on-with.ts';
import { asAddressed, withStartKept } from './mails-and-invitations.ts';
import { effectOf, isWords, type Plan, type Step, strongestEffect } from './plan.ts';
import {
  claims,
  type Draft,
  holdTo,
  IN_CONTENTS,
  IN_STEPS,
  IN_WORDS,
  isAnswered,
  LEFT_OUT,
  ON_THE_WHOLE,
  sharedNameIn,
} from './plan-faults.ts';
import { asksForGuest, withAnswerFromPage, withoutNeedlessQuestion, wordsOf } from './questions.ts';
import { asOneVisit, stepsOf, withFinishedTexts, withWaitingWork } from './read-steps.ts';
import { isOneOfSeveral, partsOf } from './waiting.ts';
import { withLastResultSaved, withPartOfPage, withUnreadWritten } from './written-later.ts';

/** Makes the turn's plan of what the model wrote, or throws `UnfitReply` with the first thing that is wrong with it. */
export function finishPlan(
  written: Plan,
  facts: Facts,
  actions: readonly GuidedAction[],
  profile: unknown,
): PlanResult {
  const draft = readPlan(written, facts, actions, profile);
  const { plan, answer, cannot, isQuestion } = draft;
  const { refuses_pending, refuses } = plan;
  const refusal = withoutAbsent({ refuses_pending, refuses } satisfies PlanMembers);

  holdTo(IN_WORDS, draft);
  // "All right, I won't send it." tells of nothing that cannot be done.
  if (cannot.trim()) return refuses_pending ? answeredPlan(facts, cannot, refusal) : refusedPlan(cannot);
  holdTo(ON_THE_WHOLE, draft);
  if (!isQuestion) holdTo(IN_STEPS, draft);
  const work = workOf(draft);
  if (!isQuestion) {
    holdTo(IN_CONTENTS, draft);
    // A control character is what JSON has left of a formula: such an answer is written again, as prose.
    if (isAnswered(draft) && answer.trim() && !/[^\P{Cc}\n]/u.test(answer)) {
      const isToldSo = !refuses_pending && !plan.keepsWaiting && seemsToChange(answer, facts);
      return answeredPlan(facts, isToldSo ? `${answer}\n\n${STILL_AS_SHOWN}` : answer, refusal);
    }
    holdTo(LEFT_OUT, draft);
  }
  return { result: { ok: true, data: plannedTurn(draft, work, refusal) } };
}

/** Reads a plan: first what it says of what waits, then its words, then its steps. */
function readPlan(written: Plan, facts: Facts, actions: readonly GuidedAction[], profile: unknown): Draft {
  const meant = asAgreedTo(isOneOfSeveral(facts) ? asOfSeveral(written) : written, facts);
  const plan = inPlaceOfCorrected(withoutNeedlessQuestion(withAnswerFromPage(meant), facts), facts);
  const words = wordsOf(plan);
  const isQuestion = words.question.trim() !== '';

  const addressed = stepsOf(plan, facts).map((step) => asAddressed(step, plan, facts));
  const saving = withLastResultSaved(asOneVisit(addressed, facts), plan, facts);
  const stepsAsMeant = withUnreadWritten(withPartOfPage(saving, facts), plan, facts);
  // The hour that a question asks for is not the old one.
  const steps = isQuestion ? stepsAsMeant : stepsAsMeant.map((step) => withStartKept(step, plan, facts));
  const isOnlyWritten = isWords(steps);
  return {
    ...words,
    facts,
    actions,
    profile,
    written,
    plan,
    steps,
    stepsAsMeant,
    isQuestion,
    isOnlyWritten,
  };
}

/** What is done next: a single action, or all steps as one longer task. */
interface Work {
  /** The single action, or the answer for which none is needed. */
  readonly only: Step;
  readonly input: Step['input'];
  readonly isLongerTask: boolean;
}

/**
 * Tells whether a plan is one action or a longer task. Only a single action can wait for the person. A longer task is
 * planned anew when they have answered.
 */
function workOf({ plan, steps, facts, isQuestion }: Draft): Work {
  const [only = { action: ANSWER }] = steps.length === 1 ? steps : [];
  const dropsRest = plan.drops_rest || plan.refuses_pending;
  // As a single action it would only take the place of the step that waits, and the rest would follow it.
  const isAllThatIsLeft =
    dropsRest === true && only.action !== ANSWER && openStepsGoneOnWith(plan, facts).length > 1;
  const isLongerTask = !isQuestion && (steps.length > 1 || isAllThatIsLeft);
  const { input } = isLongerTask ? only : withWaitingWork(withFinishedTexts(only, plan, facts), plan, facts);
  return { only, input, isLongerTask };
}

function plannedTurn(draft: Draft, { only, input, isLongerTask }: Work, refusal: PlanMembers): JsonRecord {
  const { facts, plan, steps, isQuestion } = draft;
  const message = textOf(facts.message);
  const effect = isLongerTask ? strongestEffect(steps) : effectOf(only);
  const isContinued = plan.relationship === 'continue_pending';
  // "Yes, do" is no description of the task that it goes on with.
  const described = textOf(input?.description);
  // What others are to read is not what the person wants.
  const outcome = (!isReadByOthers(only.action) && described) || (isContinued ? '' : message);
  const isPrivate = plan.requires_private_data === true || namesConnectedApp(only, facts);
  // A question about several steps holds none of them, which could be done in place of what waits.
  const isBeside = isQuestion && steps.length > 1;
  const { relationship, replaces } = isBeside ? inPlaceOf([], plan, facts) : plan;
  const isExternal = effect === 'state_change' || (Boolean(plan.saved_workflow_id) && !isPrivate);
  return conversationPlan({
    status: isQuestion ? 'needs_input' : 'ready',
    action: isLongerTask ? 'task_plan' : only.action,
    task: input,
    service: only.service,
    effect,
    outcome,
    details: withoutAbsent({
      task_plan: isLongerTask ? taskPlan(steps, message, draft.actions, earlierPlan(plan, facts)) : undefined,
      assistant_message: messageWith(draft, isBeside),
      // With one guest known, the application would take the invitation for complete and ask nothing.
      missing_fields: isQuestion && asksForGuest(only, plan, facts) ? ['recipient'] : [],
      relationship,
      // What is not named goes on waiting.
      replaces: isOneOfSeveral(facts) ? (replaces ?? []) : undefined,
      relationship_unknown: plan.isGuessed || undefined,
      ...refusal,
      saved_workflow_id: plan.saved_workflow_id,
      workflow_required: plan.workflow_required,
      provider_selection: selectionOf(only, draft),
      request_kind: isExternal ? 'external_action' : isPrivate ? 'private_data' : 'information',
      requires_private_data: isPrivate,
      source_requests: isPrivate ? { private_read: outcome || described } : {},
    } satisfies PlanMembers),
  });
}

/** The plan's question, with a remark on what it may seem to have done: "Insurance removed. Shall I place the order?" */
function messageWith(draft: Draft, isBeside: boolean): string {
  const { facts, plan, question, isOnlyWritten } = draft;
  const isShown = (task: JsonRecord) => task.isShown !== false && partsOf(task).length > 0;
  const before =
    isBeside && tasksGoneOnWith(plan, facts).some(isShown) ? `${STILL_AS_SHOWN}\n\n${question}` : question;
  const promise = isOnlyWritten ? question.replace(/[^.!?\n]*[?？؟]\s*$/, '').trim() : '';
  const isUnchanged = !plan.refuses_pending && seemsToChange(promise, facts);
  if (!promise || !(isUnchanged || claims(promise, draft))) return before;
  const remark = isUnchanged ? STILL_AS_SHOWN : plan.refuses_pending ? NOTHING_INSTEAD : ONLY_WRITTEN;
  return `${before}\n\n${remark}`;
}

/** The person's own mail and calendar, unless they name another app: the one whose page is open is not meant. */
const OF_OWN_ACCOUNT: readonly GuidedAction[] = ['send_email', 'send_email_batch', 'get_calendar_meetings'];

/** How sure it is which service is meant, where that makes a difference. */
function selectionOf(
  { action, service }: Step,
  { facts, plan, isQuestion }: Draft,
): PlanMembers['provider_selection'] {
  const message = textOf(facts.message).toLowerCase();
  const isNamed = (name: string) => message.includes(name.toLowerCase());
  const isShared = sharedNameIn(plan, facts) || (!service && namesakesAmong(facts).some(isNamed));
  // Else a read would not wait for the answer, but take one of them.
  if (isQuestion && isShared) return { confidence: 'ambiguous' };
  return !service && isOneOf(action, OF_OWN_ACCOUNT) ? { confidence: 'exact' } : undefined;
}

/** All the steps in the form that the application runs, or `UnfitReply`: half a task would be reported as done. */
function taskPlan(steps: readonly Step[], goal: string, actionIds: readonly string[], earlier: EarlierPlan) {
  const connections = connectSteps(steps, earlier);
  const plan = {
    schemaVersion: TASK_PLAN_SCHEMA_VERSION,
    goal,
    steps: steps.map((step, index): TaskPlanStep => {
      const { action, service } = step;
      const { input: own = {}, dependsOn = [] } = connections[index] ?? {};
      const input: TaskInputs = { ...(service && { service }), ...own };
      if (action === ANSWER && !input.description) {
        throw new UnfitReply(`steps[${index}] needs input.description: what exactly this step is to write.`);
      }
      return {
        id: stepId(earlier.count + index),
        capability: action,
        input,
        dependsOn,
        approvalRequired: effectOf(step) === 'state_change',
        verification: textOf(input.description) || textOf(ACTION_GUIDES.get(action)?.told.split('. ')[0]),
      };
    }),
  };
  const verdict = validateTaskPlan(plan, { actionIds, availableOutputIds: earlier.finished });
  if (!verdict.ok) throw new UnfitReply(`${verdict.reason} (${stepId(earlier.count)} is the first step.)`);
  return plan;
}
