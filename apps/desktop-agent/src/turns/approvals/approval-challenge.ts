import { isOneOf, textOf } from '#shared/checks.ts';
import type { ApprovalChallenge, PendingTask, TaskExecution } from '#shared/turns/execution.ts';
import { MAY_HAVE_RUN, type ProposalSubject } from '#shared/turns/proposal.ts';
import { withoutHandoffCredential } from '#shared/web/handoff-fragment.ts';
import { contentInShort, contentOf, secretsShown } from '../conversation/shown-proposals.ts';
import { hasApprovedOutput } from '../core/steps/task-plan-progress.ts';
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

/** What may have been changed before the step. */
interface Past {
  /** Other steps of the task were approved before this one. */
  readonly hasEarlierSteps: boolean;
  readonly mayHaveChanged: boolean;
  /** An earlier attempt at this very step has perhaps happened. */
  readonly mayHaveRun: boolean;
}

/**
 * Puts a step that needs leave before the user, and gives them a token in place of its plans. Any other execution is
 * returned as it came.
 */
export async function attachApprovalChallenge(
  execution: TaskExecution,
  origin: ApprovalOrigin,
  proposals: Pick<Proposals, 'propose' | 'standings'>,
): Promise<TaskExecution> {
  const { permission, reason, approvalPreview, textRemark } = execution;
  if (reason !== 'permission_required' || !permission) return execution;
  const subject = proposalSubject(execution, permission);
  const past = await pastOf(execution, origin, subject, proposals);
  const step = stepOf(execution, origin, permission, subject, past);
  const { standing, isRepeated } = await proposals.propose(step, origin.continuedTasks ?? []);
  const message = [inTrueOrder(withoutDenial(execution.message, past)), isRepeated && PRESS]
    .filter(Boolean)
    .join(' ');

  const challenge: ApprovalChallenge = {
    ...permission,
    rememberAllowed: !origin.privateSession && permissionCanBeRemembered(permission),
    approvalToken: standing.approvalToken,
    expiresAt: standing.expiresAt,
    subject,
    hasEarlierSteps: past.mayHaveChanged,
    ...(past.mayHaveRun && { mayHaveRun: true }),
    ...(textRemark && { textRemark }),
  };
  const shown = Object.entries(execution).filter(
    ([name]) => !isOneOf(name, [...HIDDEN_PLANS, 'subject', 'hasEarlierSteps', 'textRemark']),
  );
  return {
    ...(Object.fromEntries(shown) as TaskExecution),
    ...(approvalPreview && { approvalPreview: valuesInTrueOrder(approvalPreview) }),
    needsUserInput: true,
    ...(message && { message }),
    permission: challenge,
  };
}

async function pastOf(
  execution: TaskExecution,
  { threadId, continuedTasks = [], ...origin }: ApprovalOrigin,
  subject: ProposalSubject,
  proposals: Pick<Proposals, 'standings'>,
): Promise<Past> {
  const hasEarlierSteps =
    origin.hasEarlierSteps === true ||
    execution.hasEarlierSteps === true ||
    // A plan that a new message goes on with comes from no approval.
    [execution.taskPlanContinuation, ...continuedTasks].some(hasApprovedOutput);
  const unknown = (await proposals.standings(threadId)).filter(({ state }) => state === 'unknown');
  return {
    hasEarlierSteps,
    mayHaveChanged: hasEarlierSteps || unknown.length > 0,
    mayHaveRun: unknown.some(
      (earlier) =>
        isAlike(earlier.subject, subject) &&
        !isOfOtherRecords(earlier.about, contentInShort(execution.approvalPreview, threadId)),
    ),
  };
}

/** What is said of a step, unless that denies what may have been changed before it. */
function withoutDenial(text = '', { mayHaveChanged, mayHaveRun }: Past): string {
  return mayHaveChanged ? text.replace(NOTHING_YET, mayHaveRun ? MAY_HAVE_RUN : NOT_THIS_ONE) : text;
}

/** The step as it waits, with all that it takes to run it. */
function stepOf(
  execution: TaskExecution,
  origin: ApprovalOrigin,
  permission: ProposedStep['permission'],
  subject: ProposalSubject,
  past: Past,
): ProposedStep {
  const { threadId, turnId, question, command, privateSession, activePageContext, credentials } = origin;
  const { pendingTask = null, personalAgent, attachments = [], conversation = [] } = origin;
  const { approvalPreview } = execution;
  const about = contentInShort(approvalPreview, threadId);
  const secrets = secretsShown(approvalPreview, threadId);
  const said = withoutDenial(origin.assistantMessage || execution.message || command, past);
  const content = redactTaskText(JSON.stringify(contentOf(approvalPreview)), threadId);
  return {
    threadId,
    turnId,
    ...(question && { question }),
    command,
    privateSession,
    activePageContext,
    activeBrowserUrl: withoutHandoffCredential(textOf(origin.activeBrowserUrl).trim()) || null,
    voiceProposal: toldAloud(said, subject, content),
    permission,
    subject,
    ...(about && { about }),
    ...(secrets.length > 0 && { secretsShown: secrets }),
    plans: plansOf(execution),
    pendingTask,
    ...(attachments.length > 0 && { attachments }),
    ...(conversation.length > 0 && { conversation }),
    hasEarlierSteps: past.hasEarlierSteps,
    ...(past.mayHaveRun && { mayHaveRun: true }),
    ...(credentials && { credentials }),
    ...(personalAgent && { personalAgent }),
  };
}

/**
 * A step in words, for whoever judges a spoken reply to it: whom it is for and all that it sends, as "Yes, at five" is
 * no yes to a letter that says four.
 */
function toldAloud(
  message: string,
  { what, where, toWhom }: ProposalSubject,
  content: string | undefined,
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

/** Whether both steps name records of an app, and none is the same. A new price of the chair is none of the lamp. */
function isOfOtherRecords(one = '', other = ''): boolean {
  const [before, now] = [one, other].map((about) => new Set(about.match(NAMED_RECORD)));
  return before!.size > 0 && now!.size > 0 && before!.isDisjointFrom(now!);
}
/** An id that the card explains: `L-1 (“Desk lamp”)` or `1041 (Customer: Kim)`. */
const NAMED_RECORD = /(?<=: |, )[^\s:;,]+(?= \((?:“|\p{Lu}[\p{L} ]*: ))/gu;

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
