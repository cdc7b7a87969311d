import { logFailure } from '#common/storage/storage-trouble.ts';
import { isOneOf } from '#shared/checks.ts';
import { maskMessage } from '#shared/secrets/typed-secrets.ts';
import { oneLine } from '#shared/text/one-line.ts';
import { type ActionName, actionFrom } from '#shared/turns/action-names.ts';
import type { ApprovalDecision, GrantedApproval } from '#shared/turns/contract.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { TaskHistoryEntry } from '#shared/turns/history.ts';
import type { PermissionGrant } from '#shared/turns/permissions.ts';
import { ANSWERED_WITH_ERROR } from '#shared/turns/proposal.ts';
import type { AgentTurnResult, AgentTurnServerState } from '#shared/turns/result.ts';
import { executionFailure } from '../../execution/failure.ts';
import { externalOperationKey } from '../../execution/operation-key.ts';
import { withPersonalAgentAIContext } from '../../hosted/ai/scope/agent-context.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { logAction } from '../../storage/action-log.ts';
import { restNote } from '../core/steps/task-plan-progress.ts';
import { permissionCanBeRemembered } from '../permissions/rememberable.ts';
import { redactTaskText } from '../redaction/message.ts';
import { asPersonalAgentAnswer } from '../results/personal-agent-answer.ts';
import { turnResult } from '../results/turn-result.ts';
import { waitsForSignIn } from '../results/waiting-task.ts';
import { commitThread } from '../thread/commit-thread.ts';
import type { ThreadState } from '../thread/thread-state.ts';
import { moveOn } from './move-on.ts';
import { runOwnedExecution } from './owned-execution.ts';
import { notBegunNote } from './proposal-notes.ts';
import type { ProposedStep } from './proposed-step.ts';
import { executeApprovalContinuation, type OnApprovedStepDone } from './run-approved-step.ts';
import { withOwners } from './stamp-owners.ts';
import { withAnswer } from './with-answer.ts';

const ONE_USE_MS = 5 * 60_000;
const LONGEST_QUESTION = 120;

const NOT_FINISHED = 'What you asked for is not finished yet. Say “go on” to have the rest done.';

/** Runs the step that the user approved. Null when the token is spent or was never given, or the step still waits. */
export async function grantApproval(
  { approvalToken, remember }: ApprovalDecision,
  services: RuntimeServices,
): Promise<GrantedApproval | null> {
  const { proposals } = services;
  const approval = await proposals.take(approvalToken);
  if (!approval) return null;
  const { threadId, turnId, privateSession, command } = approval;
  const threads = privateSession ? services.privateThreadStates : services.threadStates;
  const thread = threads.captureTurn(threadId, turnId);

  let grant: PermissionGrant | null;
  try {
    grant = await storeGrant(approval, remember, services);
  } catch (error) {
    await proposals.giveBack(approvalToken, approval, error);
    return null;
  }
  const startedAt = new Date().toISOString();
  let isUnknown = true;
  let hasSucceeded = false;
  let isConfirmed = false;
  let waiting = approval.pendingTask;
  try {
    const ran = await runApproval(approval, approvalToken, services, (rest, isSure) => {
      hasSucceeded = true;
      isConfirmed ||= isSure;
      if (rest !== undefined) waiting = rest;
    });
    const outcome = ran && (await withQuestion(ran, approval, services));
    // Leave that the step has not used must not serve another one.
    if (outcome && grant?.consumeOnUse) await services.permissions.hasPermissionGrant(approval.permission);
    // An app has refused the step by then. As with one that is confirmed, only the rest of its task is in doubt.
    const isRefused = approval.plans.providerPlan && outcome?.reason === 'provider_action_failed';
    isUnknown = outcome?.outcomeUnknown === true && !isConfirmed && !isRefused;
    // Nothing may resume an operation that has perhaps happened.
    const pendingTask =
      outcome?.reason === 'execution_outcome_unknown'
        ? null
        : services.agentTurnCore.pendingTaskForExecution(outcome, waiting);
    const signIn = waitsForSignIn(outcome ?? {}) ? { turnId, asked: command } : undefined;
    const waitsAsApproved = await moveOn(approval, pendingTask, services, signIn);
    const execution = outcome && !outcome.ok && waitsAsApproved ? asWaiting(outcome) : outcome;
    const { ok, evidenceCache } = execution ?? {};
    if (ok && evidenceCache) await commitThread(thread, { evidenceCache }, approval, services);
    const serverState = serverStateOf(approval, await threads.get(threadId));
    if (!execution || privateSession) return { grant, command, execution, serverState };
    await logAction(services.rootDir, command, execution, startedAt, threadId);
    const result = { ...turnResult({ execution, startedAt, pendingTask, planned: {} }), serverState };
    const revision = await saveAsResult(approval, execution, result, services);
    await services.todoTurns.end(threadId, result);
    return { grant, command, execution, serverState, revision };
  } finally {
    await proposals.finish(approvalToken, isUnknown ? 'unknown' : hasSucceeded ? 'done' : 'failed');
  }
}

function serverStateOf(
  { threadId, turnId, privateSession }: ProposedStep,
  { pendingTask, evidenceCache, signIns }: ThreadState,
): AgentTurnServerState {
  return {
    threadId,
    turnId,
    privateSession,
    executionState: 'terminal',
    historyPersisted: !privateSession,
    hasPendingTask: pendingTask !== null,
    hasEvidenceCache: evidenceCache !== null,
    signIns: signIns.map((one) => one.turnId),
  };
}

/**
 * The result of a step that goes on after a sign-in. What is left of it does so as it was approved: planned
 * anew, it might do again what is done.
 */
function asWaiting({ nextActions, ...outcome }: TaskExecution): TaskExecution {
  const left = nextActions?.map((action) =>
    action.primary ? { ...action, continuation: 'login_complete' as const } : action,
  );
  return { ...outcome, ...(left && { nextActions: left }), waitsAsApproved: true };
}

/**
 * Keeps the leave that the user gave, for good or for one use. A plan runs now and needs none; anything else is tried
 * again and finds it then.
 */
async function storeGrant(
  approval: ProposedStep,
  remember: boolean,
  { permissions }: Pick<RuntimeServices, 'permissions'>,
): Promise<PermissionGrant | null> {
  const { permission, privateSession } = approval;
  if (remember && !privateSession && permissionCanBeRemembered(permission)) {
    return permissions.grantPermission(permission);
  }
  const { wordpressPlan, sandboxPlan, dynamicApiPlan, providerPlan, calendarApiPlan, gmailApiPlan } =
    approval.plans;
  const runsNow =
    wordpressPlan ?? sandboxPlan ?? dynamicApiPlan ?? providerPlan ?? calendarApiPlan ?? gmailApiPlan;
  if (runsNow) return null;
  const expiresAt = new Date(Date.now() + ONE_USE_MS).toISOString();
  return permissions.grantPermission(permission, { consumeOnUse: true, expiresAt });
}

async function runApproval(
  approval: ProposedStep,
  approvalToken: string,
  services: RuntimeServices,
  onDone: OnApprovedStepDone,
): Promise<TaskExecution | null> {
  const { threadId, privateSession, personalAgent, plans, subject } = approval;
  const id = externalOperationKey(['approval', approvalToken]);
  const turnId = approval.turnId || id;
  const registry = services.agentTurnExecutions;
  const { rootDir } = services;
  let isConfirmed = false;
  let hasMetError = false;
  let task = plans.taskPlanContinuation;
  const rest = () =>
    isConfirmed ? restNote(task, true) : notBegunNote({ ...plans, taskPlanContinuation: task });
  // What was read is for something that is still to come.
  const isOnlyRead = () => plans.providerPlan?.seemsToRead && task === plans.taskPlanContinuation;
  // Who stops after that need not be told to check.
  const stopped = () => {
    const end = hasMetError
      ? `${subject.what}: the app answered with an error, so it was probably not done.`
      : `Done: ${subject.what}.`;
    return { message: `${end} I stopped after that.`, rest: isOnlyRead() ? NOT_FINISHED : rest() };
  };
  const confirmed = () => (isConfirmed ? stoppedAfter(stopped(), actionOf(approval)) : null);
  const owned = { registry, threadId, turnId, id, rootDir, privateSession, confirmed, rest };
  const execution = await runOwnedExecution(owned, () =>
    withPersonalAgentAIContext(personalAgent?.profile, () =>
      executeApprovalContinuation(approval, services, (next, isSure, given = '') => {
        if (next) task = next;
        isConfirmed ||= isSure;
        hasMetError ||= given === ANSWERED_WITH_ERROR;
        const kept = redactTaskText(given, threadId);
        if (isConfirmed) void services.proposals.confirm(approvalToken, { ...stopped(), given: kept });
        onDone(next, isSure);
      }),
    ),
  ).catch((error: unknown) => notRun(approval, error));
  if (!execution) return null;
  const answered = personalAgent ? asPersonalAgentAnswer(execution, personalAgent) : execution;
  return withOwners(answered, { taskId: threadId, turnId: approval.turnId });
}

/** The outcome with the question that it belongs to. Under what was asked since, it would seem to answer that. */
async function withQuestion(
  execution: TaskExecution,
  { threadId, turnId, command }: ProposedStep,
  { taskHistory }: Pick<RuntimeServices, 'taskHistory'>,
): Promise<TaskExecution> {
  const { lastTurnId } = (await taskHistory.getTaskHistory(threadId).catch(() => null)) ?? {};
  const question = oneLine(maskMessage(command));
  if (!turnId || !lastTurnId || lastTurnId === turnId || !question || !execution.message) return execution;
  const shown = question.length > LONGEST_QUESTION ? `${question.slice(0, LONGEST_QUESTION)}…` : question;
  return { ...execution, message: `> ${shown}\n\n${execution.message}` };
}

/**
 * Saves what came of the step as the task's result, which would else go on asking for the leave that was given. No page
 * can do that: the one in which "Approve" was pressed may be gone, and whoever shows the conversation learns of the
 * outcome from here. Gives the revision that this has made.
 */
async function saveAsResult(
  { threadId, turnId, command }: ProposedStep,
  execution: TaskExecution,
  result: AgentTurnResult,
  { taskHistory }: RuntimeServices,
): Promise<number | undefined> {
  let revision: number | undefined;
  const { reason, needsUserInput, permission, approvalPreview, message } = execution;
  const asked = { reason, needsUserInput, permission, approvalPreview };
  // The work is done all the same.
  await taskHistory
    .changeTaskHistory(threadId, (entry) => {
      // A turn at work doesn't know of the outcome, and its answer would count as another wording of it.
      if (entry.result?.status !== 'working') revision = (entry.revision ?? 0) + 1;
      return {
        ...entry,
        // The last answer has the buttons and tells how the task stands, unless what was asked since is still open.
        ...((entry.lastTurnId === turnId || !isOpen(entry)) && { result }),
        ...(revision && { revision, updatedAt: new Date().toISOString() }),
        // The next step can be decided there, whoever shows the conversation.
        messages: withAnswer(
          entry.messages,
          message,
          reason === 'permission_required' ? { askedStep: { command, execution: asked } } : {},
        ),
      };
    })
    .catch(logFailure);
  return revision;
}

const isOpen = ({ result }: TaskHistoryEntry) => isOneOf(result?.status, ['working', 'needs_input']);

function stoppedAfter({ message: done, rest }: { message: string; rest: string }, action: ActionName) {
  const message = [done, rest].filter(Boolean).join('\n\n');
  return { ok: true, action, message, presentation: 'conversation' } satisfies TaskExecution;
}

function notRun(approval: ProposedStep, error: unknown): TaskExecution {
  const { execution, message } = executionFailure(error);
  const isKnown = isOneOf(execution?.reason, ['execution_outcome_unknown', 'execution_stalled']);
  const reason = isKnown ? execution?.reason : 'approved_execution_failed';
  return { ...execution, ok: false, action: actionOf(approval), reason, message };
}

function actionOf({ plans }: ProposedStep): ActionName {
  if (plans.wordpressPlan) return 'publish_wordpress_document';
  if (plans.codexPlan) return 'run_codex_task';
  if (plans.providerPlan) return 'connected_provider_action';
  if (plans.dynamicApiPlan) return 'dynamic_api_code';
  if (plans.calendarApiPlan) return 'send_calendar_invite';
  if (plans.gmailApiPlan) return actionFrom(plans.gmailApiPlan.action);
  return plans.approvedStep?.action ?? 'sandboxed_browser_steps';
}
