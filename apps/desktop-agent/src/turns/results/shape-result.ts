import type { EvidenceCache, TaskExecution } from '#shared/turns/execution.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { attachApprovalChallenge, plansOf } from '../approvals/approval-challenge.ts';
import { withOwners } from '../approvals/stamp-owners.ts';
import { attachmentsFor, continuedTasks, withWaitingSteps } from '../conversation/waiting-tasks.ts';
import type { PreparedTurn } from '../run/prepare-turn.ts';
import { asPersonalAgentAnswer } from './personal-agent-answer.ts';

type ShapingServices = Pick<RuntimeServices, 'proposals' | 'hostedAccount' | 'savedWorkflows'>;

/** Makes of what an executor returned the result that the user gets. */
export async function shapeResult(
  prepared: PreparedTurn,
  executed: AgentTurnResult,
  services: ShapingServices,
): Promise<AgentTurnResult> {
  const answered = withAgent(executed, prepared);
  const known = await withAccountState(answered, services);
  const result = withFollowedWorkflow(known, prepared, services);
  const { execution } = result;
  return execution ? withProposal({ ...result, execution }, prepared, services.proposals) : result;
}

/** The result with the proposal of the step that waits for approval, if there is one, and with whose it is. */
async function withProposal(
  result: AgentTurnResult & { readonly execution: TaskExecution },
  { turn, inputs }: PreparedTurn,
  proposals: ShapingServices['proposals'],
): Promise<AgentTurnResult> {
  const { threadId, turnId, privateSession } = turn;
  const { message: command, question, activeBrowserUrl, activePageContext } = inputs;
  const { inlineJiraCredential, inlineExecutionContext, personalAgent } = inputs;
  const { assistantMessage, pendingTask = null, details } = result;
  const { permission } = result.execution;
  const attachments = attachmentsFor(inputs, details?.data);

  const newer = { plans: plansOf(result.execution), attachments };
  const goesOn = details?.data?.relationship === 'continue_pending';
  if (goesOn && permission && proposals.joinPressed(threadId, permission, newer))
    return approvedMeanwhile(result);

  const continued = continuedTasks(inputs.waiting, details?.data);
  const hasCredentials = !privateSession && (inlineJiraCredential || inlineExecutionContext?.credential);
  const origin = {
    threadId,
    turnId,
    question,
    privateSession,
    command,
    activeBrowserUrl,
    activePageContext,
    assistantMessage,
    pendingTask,
    attachments,
    // Whoever goes on after the approval must not read that what it took the place of still waits.
    conversation: withWaitingSteps({
      ...inputs,
      waiting: inputs.waiting.filter((one) => !continued.includes(one)),
    }),
    continuedTasks: continued.map(({ task }) => task),
    ...(personalAgent && { personalAgent }),
    ...(hasCredentials && { credentials: { inlineJiraCredential, inlineExecutionContext } }),
  };
  const execution = await attachApprovalChallenge(result.execution, origin, proposals);
  return {
    ...result,
    // What is said of a proposal may have grown by it.
    ...(assistantMessage === result.execution.message && { assistantMessage: execution.message }),
    execution: withOwners(execution, { taskId: threadId, turnId }),
  };
}

/**
 * The answer to a yes in words whose button was pressed meanwhile: it is done once. A plain answer leaves alone what
 * has come after the step.
 */
function approvedMeanwhile({ startedAt, finishedAt, execution }: AgentTurnResult): AgentTurnResult {
  const message = 'You have approved this already. It is not done a second time.';
  return {
    ok: true,
    mode: 'chat',
    status: 'completed',
    assistantMessage: message,
    ...(startedAt && { startedAt }),
    ...(finishedAt && { finishedAt }),
    execution: { ok: true, action: execution?.action, message },
  };
}

function withAgent(result: AgentTurnResult, { inputs: { personalAgent } }: PreparedTurn): AgentTurnResult {
  if (!personalAgent) return result;
  const execution = result.execution ?? { ok: result.ok };
  return { ...result, execution: asPersonalAgentAnswer(execution, personalAgent) };
}

/** The result with whether the account's address was verified, which whoever is to buy credits needs. */
async function withAccountState(
  result: AgentTurnResult,
  { hostedAccount }: Pick<RuntimeServices, 'hostedAccount'>,
): Promise<AgentTurnResult> {
  const isAsked = result.execution?.supportCode === 'ASK-BILLING-REQUIRED';
  if (!isAsked || 'creditAccountVerified' in result) return result;
  const account = await hostedAccount.brokerAccountStatus().catch(() => null);
  return { ...result, creditAccountVerified: account?.verified ?? null };
}

/**
 * The result of a follow-up on a saved workflow. It counts only when it found something new; else the user has to show
 * the way.
 */
function withFollowedWorkflow(
  result: AgentTurnResult,
  { inputs: { message, startedAt }, followed }: PreparedTurn,
  { savedWorkflows }: Pick<RuntimeServices, 'savedWorkflows'>,
): AgentTurnResult {
  if (!followed) return result;
  const { workflow, replay } = followed;
  const evidence = result.execution?.evidenceCache;
  if (replay && !(result.ok && browserEvidenceChanged(replay, evidence))) {
    return savedWorkflows.recordedFollowupTeachingResult({ message, startedAt, workflow, result });
  }
  if (!result.execution || !evidence) return result;
  const evidenceCache = { ...evidence, workflowId: workflow.id, originalCommand: workflow.command };
  return { ...result, execution: { ...result.execution, evidenceCache } };
}

/** Whether a page shows something else than before; mere changes of white space do not count. */
function browserEvidenceChanged(
  before: Pick<EvidenceCache, 'url' | 'visibleText'>,
  after: EvidenceCache | null | undefined,
): boolean {
  const condense = (text = '') => text.trim().replace(/\s+/g, ' ');
  return (
    condense(before.url) !== condense(after?.url) ||
    condense(before.visibleText) !== condense(after?.visibleText)
  );
}
