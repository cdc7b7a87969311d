import { appendAIExchangeLog } from '#common/logs/profile-logs.ts';
import { isOneOf, membersOf } from '#shared/checks.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { BackgroundJob } from '../../execution/background-jobs.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { logAction } from '../../storage/action-log.ts';
import type { WaitingRun } from '../../workflows/contract.ts';
import { isSameTask } from '../approvals/proposals.ts';
import { redactKeptText } from '../redaction/message.ts';
import { storedForm } from '../redaction/task-history-entry.ts';
import type { PreparedTurn } from '../run/prepare-turn.ts';
import type { TurnOutcome } from '../run/turn-stages.ts';
import { commitThread } from '../thread/commit-thread.ts';
import { shapeResult } from './shape-result.ts';
import { threadPatch } from './thread-patch.ts';
import { finishedTaskEvents } from './turn-analytics.ts';

/** Shapes the result, leaves the thread as the next turn needs it, and says what else is to be written down. */
export async function commitOutcome(
  prepared: PreparedTurn,
  executed: AgentTurnResult,
  services: RuntimeServices,
): Promise<TurnOutcome> {
  const { turn, inputs } = prepared;
  const {
    result: shaped,
    thread,
    replaced,
  } = await turn.clock.time('Response preparation', async () => {
    const result = await shapeResult(prepared, executed, services);
    // A turn that was stopped has been answered already, and must change nothing any more.
    throwIfRequestCancelled(turn.signal);
    // Nothing outside an automation can stand for a step that others follow.
    const taken = goesOnWithTask(result) && !inputs.waitingRun?.hasMore;
    const replaced = taken && (await endProposals(prepared, result, services));
    return { result, replaced, thread: await updateThread(prepared, result, services) };
  });
  turn.reply.end(isOneOf(shaped.status, ['completed', 'needs_input']));
  const requestTimings = turn.clock.timings();
  const { pendingTask } = shaped;
  const result = {
    ...(replaced ? withNote(shaped, `“${replaced.name}” no longer waits: this takes its place.`) : shaped),
    // The thread has it as it was typed. Whoever reads the answer needs no secret of it.
    ...(pendingTask && { pendingTask: storedForm(pendingTask, turn.threadId) }),
    details: { ...shaped.details, requestTimings },
  };
  throwIfRequestCancelled(turn.signal);
  return {
    result,
    text: result.assistantMessage || result.execution?.message || '',
    thread,
    afterwards: [
      () => logExchange(prepared, result, services),
      ...loggedActions(prepared, result, services),
      ...finishedTaskEvents(turn, inputs, result, services.taskAnalytics),
    ],
  };
}

async function updateThread(
  prepared: PreparedTurn,
  result: AgentTurnResult,
  services: Pick<RuntimeServices, 'rootDir' | 'proposals'>,
) {
  const { turn, inputs } = prepared;
  const { threadState, waitingRun } = inputs;
  const patch = threadPatch(result);
  // An automation that still waits keeps its step itself.
  if (!goesOnWithTask(result) && waitingRun && isSameTask(patch.pendingTask ?? null, waitingRun.task))
    patch.pendingTask = null;
  // Whatever else was proposed is then what the next message may mean.
  if (patch.pendingTask === null) patch.pendingTask = await services.proposals.proposedTask(turn.threadId);
  await commitThread(turn.thread, patch, turn, services);
  const state = { ...threadState, ...patch };
  return { hasPendingTask: state.pendingTask !== null, hasEvidenceCache: state.evidenceCache !== null };
}

function withNote(result: AgentTurnResult, note: string): AgentTurnResult {
  const { assistantMessage, execution } = result;
  const message = [assistantMessage || execution?.message, note].filter(Boolean).join('\n\n');
  return { ...result, assistantMessage: message, ...(execution && { execution: { ...execution, message } }) };
}

/** A failure leaves the task that waited as it was. */
function goesOnWithTask({ details, status }: AgentTurnResult): boolean {
  const { relationship } = membersOf(details?.data);
  return relationship === 'continue_pending' && isOneOf(status, ['completed', 'needs_input']);
}

/** A step whose task went on in another way can be approved no more. Gives the automation that this has ended. */
async function endProposals(
  { turn: { threadId }, inputs: { threadState, waitingRun } }: PreparedTurn,
  { execution }: AgentTurnResult,
  { proposals }: Pick<RuntimeServices, 'proposals'>,
): Promise<WaitingRun | null> {
  const { pendingTask } = threadState;
  // It may have been decided in another window meanwhile.
  if (waitingRun) return (await waitingRun.giveUp('replaced').catch(() => false)) ? waitingRun : null;
  // A new proposal has taken the place of the old one already.
  if (pendingTask && execution?.reason !== 'permission_required') {
    await proposals.withdrawTask(threadId, pendingTask, 'replaced');
  }
  return null;
}

/** Talk does nothing that a log of actions could tell. */
function loggedActions(
  { turn, inputs: { message, startedAt } }: PreparedTurn,
  result: AgentTurnResult,
  { rootDir }: Pick<RuntimeServices, 'rootDir'>,
): BackgroundJob[] {
  if (turn.privateSession || result.mode === 'chat') return [];
  return [() => logAction(rootDir, message, { ...result }, startedAt)];
}

/** Of a private turn nothing is kept that was said. */
function logExchange(
  { turn, inputs }: PreparedTurn,
  { status, ok, assistantMessage, execution, details }: AgentTurnResult,
  { rootDir }: Pick<RuntimeServices, 'rootDir'>,
) {
  const { threadId, turnId: streamTurnId, privateSession } = turn;
  const said = (text: unknown) => (privateSession ? null : redactKeptText(text, threadId).slice(0, 2000));
  return appendAIExchangeLog(rootDir, {
    event: 'desktop_ai_exchange',
    threadId,
    streamTurnId,
    privateSession,
    userMessage: said(inputs.displayMessage),
    status,
    ok: ok === true,
    assistantMessage: said(assistantMessage || execution?.message),
    action: execution?.action ?? null,
    route: execution?.route ?? null,
    reason: execution?.reason ?? null,
    requestTimings: details?.requestTimings ?? null,
  });
}
