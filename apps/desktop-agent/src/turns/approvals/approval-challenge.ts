import { isOneOf, textOf } from '#shared/checks.ts';
import type { ApprovalChallenge, PendingTask, TaskExecution } from '#shared/turns/execution.ts';
import { MAY_HAVE_RUN, type ProposalSubject } from '#shared/turns/proposal.ts';
import { withoutHandoffCredential } from '#shared/web/handoff-fragment.ts';
import { contentInShort, contentOf, secretsShown } from '../conversation/shown-proposals.ts';
import { hasApprovedOutput } from '../core/steps/run-task-plan.ts';
import { permissionCanBeRemembered } from '../permissions/rememberable.ts';
import { redactTaskText } from '../redaction/message.ts';
import { inTrueOrder, proposalSubject, valuesInTrueOrder } from './proposal-subject.ts';
import type { Proposals } from './proposals.ts';
import { HIDDEN_PLANS, type ProposedStep, type StepPlans, type TypedCredentials } from './proposed-step.ts';

/** The turn that came to the step. */
export interface ApprovalOrigin
  extends Pick<
    ProposedStep,
    | 'threadId'
    | 'turnId'
    | 'question'
    | 'command'
    | 'privateSession'
    | 'activeBrowserUrl'
    | 'activePageContext'
    | 'personalAgent'
    | 'attachments'
    | 'conversation'
  > {
  /** What the conversation says of the step. */
  readonly assistantMessage?: string;
  /** The task that waits with the step. */
  readonly pendingTask?: PendingTask | null;
  readonly credentials?: TypedCredentials;
  /** Other steps of the task were approved before this one. */
  readonly hasEarlierSteps?: boolean;
  /** The tasks that the turn went on with: what they had proposed is no longer meant. */
  readonly continuedTasks?: readonly PendingTask[];
}

/** What is said to somebody who agrees in words, which never starts a step. */
export const PRESS = 'Press the button below to go ahead.';

/** Ends what is said of a first step. After others it would deny what they have done, or may have. */
const NOTHING_YET = /Nothing has (?:been sent|been saved or sent|changed yet)\.$/;
const LONGEST_TOLD = 6000;
const NOT_THIS_ONE = 'This action has not run yet.';

/**
 * Puts a step that needs leave before the user, and gives them a token in place of its plans. Any other execution is
 * returned as it came.
 */
export async function attachApprovalChallenge(
  execution: TaskExecution,
  origin: ApprovalOrigin,
  proposals: Pick<Proposals, 'propose' | 'standings'>,
): Promise<TaskExecution> {
  const { permission, reason } = execution;
  if (reason !== 'permission_required' || !permission) return execution;
  const { threadId, turnId, question, command, privateSession, activePageContext, credentials } = origin;
  const {
    pendingTask = null,
    continuedTasks = [],
    personalAgent,
    attachments = [],
    conversation = [],
  } = origin;
  const hasEarlierSteps =
    origin.hasEarlierSteps === true ||
    execution.hasEarlierSteps === true ||
    // A plan that a new message goes on with comes from no approval.
    [execution.taskPlanContinuation, ...continuedTasks].some(hasApprovedOutput);
  const subject = proposalSubject(execution, permission);
  const unknown = (await proposals.standings(threadId)).filter(({ state }) => state === 'unknown');
  const mayHaveChanged = hasEarlierSteps || unknown.length > 0;
  const mayHaveRun = unknown.some((earlier) => isAlike(earlier.subject, subject));
  const ending = mayHaveRun ? MAY_HAVE_RUN : NOT_THIS_ONE;
  const toldOf = (text = '') => (mayHaveChanged ? text.replace(NOTHING_YET, ending) : text);
  const about = redactTaskText(contentInShort(execution.approvalPreview), threadId);
  const secrets = secretsShown(execution.approvalPreview, threadId);
  const step: ProposedStep = {
    threadId,
    turnId,
    ...(question && { question }),
    command,
    privateSession,
    activePageContext,
    activeBrowserUrl: withoutHandoffCredential(textOf(origin.activeBrowserUrl).trim()) || null,
    voiceProposal: toldAloud(toldOf(origin.assistantMessage || execution.message || command), {
      subject,
      content: redactTaskText(JSON.stringify(contentOf(execution.approvalPreview)), threadId),
    }),
    permission,
    subject,
    ...(about && { about }),
    ...(secrets.length > 0 && { secretsShown: secrets }),
    plans: plansOf(execution),
    pendingTask,
    ...(attachments.length > 0 && { attachments }),
    ...(conversation.length > 0 && { conversation }),
    hasEarlierSteps,
    ...(mayHaveRun && { mayHaveRun }),
    ...(credentials && { credentials }),
    ...(personalAgent && { personalAgent }),
  };
  const { standing, isRepeated } = await proposals.propose(step, continuedTasks);
  const message = [inTrueOrder(toldOf(execution.message)), isRepeated && PRESS].filter(Boolean).join(' ');

  const challenge: ApprovalChallenge = {
    ...permission,
    rememberAllowed: !privateSession && permissionCanBeRemembered(permission),
    approvalToken: standing.approvalToken,
    expiresAt: standing.expiresAt,
    subject,
    hasEarlierSteps: mayHaveChanged,
    ...(mayHaveRun && { mayHaveRun }),
    ...(execution.textRemark && { textRemark: execution.textRemark }),
  };
  const shown = Object.entries(execution).filter(
    ([name]) => !isOneOf(name, [...HIDDEN_PLANS, 'subject', 'hasEarlierSteps', 'textRemark']),
  );
  const { approvalPreview } = execution;
  return {
    ...(Object.fromEntries(shown) as TaskExecution),
    ...(approvalPreview && { approvalPreview: valuesInTrueOrder(approvalPreview) }),
    needsUserInput: true,
    ...(message && { message }),
    permission: challenge,
  };
}

/**
 * A step in words, for whoever judges a spoken reply to it: whom it is for and all that it sends, as "Yes, at five" is
 * no yes to a letter that says four.
 */
function toldAloud(
  message: string,
  { subject: { what, where, toWhom }, content }: { subject: ProposalSubject; content?: string },
): string {
  const named = [what, where, ...toWhom].filter(Boolean).join(', ');
  return [message, named, content].filter(Boolean).join('\n').slice(0, LONGEST_TOLD);
}

/** Whether one step is another attempt at the other. One for somebody else is none. */
function isAlike(one: ProposalSubject, other: ProposalSubject): boolean {
  const isForSame =
    one.toWhom.length + other.toWhom.length === 0 ||
    one.toWhom.some((person) => other.toWhom.includes(person));
  return one.what === other.what && one.where === other.where && isForSame;
}

export function plansOf(execution: TaskExecution): StepPlans {
  const { providerPlan, codexPlan, wordpressPlan, calendarApiPlan, gmailApiPlan } = execution;
  const { dynamicApiPlan, inlineApiApprovalContext, taskPlanContinuation, approvedStep } = execution;
  return {
    providerPlan: providerPlan ?? null,
    codexPlan: codexPlan ?? null,
    wordpressPlan: wordpressPlan ?? null,
    calendarApiPlan: calendarApiPlan ?? null,
    gmailApiPlan: gmailApiPlan ?? null,
    dynamicApiPlan: dynamicApiPlan ?? null,
    sandboxPlan: execution.sandboxPlan?.data ?? null,
    approvedStep: approvedStep ?? null,
    inlineApiApprovalContext: inlineApiApprovalContext ?? null,
    taskPlanContinuation: taskPlanContinuation ?? null,
  };
}
