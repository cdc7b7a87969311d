import { appendAIExchangeLog } from '#common/logs/profile-logs.ts';
import { isOneOf, membersOf } from '#shared/checks.ts';
import type { PendingTask } from '#shared/turns/execution.ts';
import { PRESS_TO_GO_AHEAD, STILL_AS_SHOWN } from '#shared/turns/proposal.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { BackgroundJob } from '../../execution/background-jobs.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { logAction } from '../../storage/action-log.ts';
import type { WaitingRun } from '../../workflows/contract.ts';
import { isSameTask } from '../approvals/same-step.ts';
import {
  attachmentsFor,
  continuedTasks,
  isLastLeftOpen,
  isUnclear,
  refusedTasks,
  stepsByRun,
  type WaitingTask,
  withSignIn,
} from '../conversation/waiting-tasks.ts';
import { findWaitingRuns } from '../inputs/turn-inputs.ts';
import { redactKeptText, redactMessage } from '../redaction/message.ts';
import { storedForm } from '../redaction/task-history-entry.ts';
import type { PreparedTurn } from '../run/prepare-turn.ts';
import type { TurnOutcome } from '../run/turn-stages.ts';
import { commitThread } from '../thread/commit-thread.ts';
import type { SignInTask, ThreadState } from '../thread/thread-state.ts';
import { shapeResult } from './shape-result.ts';
import { threadPatch } from './thread-patch.ts';
import { finishedTaskEvents } from './turn-analytics.ts';
import { waitsForSignIn } from './waiting-task.ts';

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
    const replaced = goesOnWithTask(result) ? await endProposals(prepared, result, services) : [];
    const thread = await updateThread(prepared, result, services);
    return { result: await withoutDecided(result, prepared, services), replaced, thread };
  });
  // A turn that only goes on after a sign-in has no words that could mean something else that waits.
  const isUnderstood = Boolean(turn.request.continuation) || !isUnclear(inputs.waiting, shaped.details?.data);
  turn.reply.end(isUnderstood && isOneOf(shaped.status, ['completed', 'needs_input']));
  const requestTimings = turn.clock.timings();
  const { pendingTask } = shaped;
  const result = {
    ...withNotes(shaped, replaced),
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
  const { threadState, waiting } = inputs;
  const patch: Partial<ThreadState> = threadPatch(result);
  const isOfRun = ({ inRun, task }: WaitingTask) => inRun && isSameTask(patch.pendingTask ?? null, task);
  // An automation that still waits keeps its step itself.
  if (!goesOnWithTask(result) && waiting.some(isOfRun)) patch.pendingTask = null;
  // Who speaks of something else by name has not answered what they were asked last.
  if (patch.pendingTask === null && isLastLeftOpen(waiting, result.details?.data)) delete patch.pendingTask;
  const signIns = signInsAfter(prepared, result, patch.pendingTask);
  patch.signIns = signIns;
  // Whatever else waits is then what the next message may mean.
  if (patch.pendingTask === null)
    patch.pendingTask =
      (await services.proposals.proposedTasks(turn.threadId)).at(-1) ?? signIns.at(-1)?.task ?? null;
  if (patch.pendingTask) {
    const { pendingTask } = patch;
    const known = waiting.find(({ task }) => isSameTask(task, pendingTask));
    patch.taskAttachments = known?.attachments ?? attachmentsFor(inputs, result.details?.data);
  }
  await commitThread(turn.thread, patch, turn, services);
  const state = { ...threadState, ...patch };
  return {
    hasPendingTask: state.pendingTask !== null,
    hasEvidenceCache: state.evidenceCache !== null,
    signIns: signIns.map(({ turnId }) => turnId),
  };
}

/** What waits for a sign-in after the turn. Only who goes on with a request, refuses it or asks the same again ends it. */
function signInsAfter(
  { turn, inputs }: PreparedTurn,
  result: AgentTurnResult,
  task: PendingTask | null | undefined,
): readonly SignInTask[] {
  const { waiting, threadState } = inputs;
  const { details, execution, status } = result;
  const asked = turn.request.message;
  const isAnswered = isOneOf(status, ['completed', 'needs_input']);
  const ended = [
    ...refusedTasks(waiting, details?.data),
    ...(goesOnWithTask(result) ? continuedTasks(waiting, details?.data) : []),
  ];
  const open = threadState.signIns.filter(
    (one) => !(isAnswered && one.asked === asked) && !ended.some((other) => isSameTask(other.task, one.task)),
  );
  if (!task || !waitsForSignIn(execution ?? {})) return open;
  const attachments = attachmentsFor(inputs, details?.data);
  return withSignIn(open, { turnId: turn.turnId, asked, task, attachments });
}

/** The answer without the word that something still waits, when the person has decided that while it was written. */
async function withoutDecided(
  result: AgentTurnResult,
  { turn, inputs: { startedAt } }: PreparedTurn,
  services: Pick<RuntimeServices, 'proposals' | 'savedWorkflows'>,
): Promise<AgentTurnResult> {
  const { assistantMessage = '' } = result;
  if (!assistantMessage.includes(PRESS_TO_GO_AHEAD)) return result;
  const standings = await services.proposals.standings(turn.threadId);
  const isApproved = standings.some(
    ({ state, settledAt }) =>
      state === 'runs' || (isOneOf(state, ['done', 'failed', 'unknown']) && (settledAt ?? '') > startedAt),
  );
  if (isApproved) return withMessage(result, assistantMessage.replace(STILL_AS_SHOWN, '').trimEnd());
  const proposed = await services.proposals.proposedTasks(turn.threadId);
  const waiting = proposed.length > 0 ? proposed : await findWaitingRuns(turn, services);
  return waiting.length > 0 ? result : withMessage(result, assistantMessage.replace(PRESS_TO_GO_AHEAD, ''));
}

function withNotes(result: AgentTurnResult, notes: readonly string[]): AgentTurnResult {
  if (notes.length === 0) return result;
  const { assistantMessage, execution } = result;
  return withMessage(result, [assistantMessage || execution?.message, ...notes].filter(Boolean).join('\n\n'));
}

const withMessage = ({ execution, ...result }: AgentTurnResult, message: string): AgentTurnResult => ({
  ...result,
  assistantMessage: message,
  ...(execution && { execution: { ...execution, message } }),
});

/** Whether the turn went on with the task that waited. A failure leaves that as it was. */
function goesOnWithTask({ details, status }: AgentTurnResult): boolean {
  const { relationship } = membersOf(details?.data);
  return relationship === 'continue_pending' && isOneOf(status, ['completed', 'needs_input']);
}

/** Steps whose tasks went on in another way can be approved no more. Says which automations have ended with that. */
async function endProposals(
  { turn: { threadId }, inputs: { waiting } }: PreparedTurn,
  { execution, details }: AgentTurnResult,
  { proposals }: Pick<RuntimeServices, 'proposals'>,
): Promise<string[]> {
  const replaced = continuedTasks(waiting, details?.data);
  // A new proposal has taken the place of the old ones already.
  const isProposal = execution?.reason === 'permission_required';
  for (const { task } of isProposal ? [] : replaced) await proposals.withdrawTask(threadId, task, 'replaced');
  const notes: string[] = [];
  for (const [run, stepIds] of stepsByRun(replaced)) {
    const isOneOfSeveral = stepIds.length > 1 && !details?.data?.replaces;
    // Nothing outside an automation can stand for a step that others follow.
    if (isOneOfSeveral || run.hasMoreAfter(stepIds)) continue;
    // It may have been decided in another window meanwhile.
    const isGivenUp = await run.giveUp('replaced', stepIds).catch(() => false);
    if (isGivenUp) notes.push(replacementNote(run, stepIds));
  }
  return notes;
}

/** Says which steps of an automation the turn has replaced. The others still wait. */
function replacementNote({ name, steps }: WaitingRun, stepIds: readonly string[]): string {
  const replaced = steps.filter(({ id }) => stepIds.includes(id));
  if (replaced.length === steps.length) return `“${name}” no longer waits: this takes its place.`;
  return `This takes the place of ${replaced.map((step) => `“${step.name}”`).join(' and ')}.`;
}

/** What the log of actions is told. Talk does nothing that it could tell. */
function loggedActions(
  { turn, inputs: { message, startedAt } }: PreparedTurn,
  result: AgentTurnResult,
  { rootDir }: Pick<RuntimeServices, 'rootDir'>,
): BackgroundJob[] {
  if (turn.privateSession || result.mode === 'chat') return [];
  return [() => logAction(rootDir, message, { ...result }, startedAt, turn.threadId)];
}

/** Logs what the AI was asked and answered. Of a private turn nothing is kept that was said. */
function logExchange(
  { turn, inputs }: PreparedTurn,
  { status, ok, assistantMessage, execution, details }: AgentTurnResult,
  { rootDir }: Pick<RuntimeServices, 'rootDir'>,
) {
  const { threadId, turnId: streamTurnId, privateSession } = turn;
  const said = (text: unknown, redact = redactKeptText) =>
    privateSession ? null : redact(text, threadId).slice(0, 2000);
  return appendAIExchangeLog(rootDir, {
    event: 'desktop_ai_exchange',
    threadId,
    streamTurnId,
    privateSession,
    userMessage: said(inputs.displayMessage, redactMessage),
    status,
    ok: ok === true,
    assistantMessage: said(assistantMessage || execution?.message),
    action: execution?.action ?? null,
    route: execution?.route ?? null,
    reason: execution?.reason ?? null,
    requestTimings: details?.requestTimings ?? null,
  });
}
