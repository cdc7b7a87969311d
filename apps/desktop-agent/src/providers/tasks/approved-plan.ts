import { cutWords } from '#shared/ai/told-words.ts';
import { type JsonRecord, membersOf } from '#shared/checks.ts';
import type { ProviderPlan, ProviderTranscriptEntry } from '#shared/providers/plan.ts';
import type { McpToolResult } from '#shared/providers/tools.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import { createKeyedLock } from '../../execution/keyed-lock.ts';
import { getRequestCancellationSignal } from '../../execution/request-cancellation.ts';
import { approvedStepIsDone } from '../../turns/approvals/approved-run.ts';
import { ConnectionReplaced, mcpFailure, tookTooLong } from '../client/failures.ts';
import { ANSWER_TIMEOUT_MS } from '../client/fetch-layers.ts';
import { providerDisplayLabel } from '../display-label.ts';
import { failureReason } from '../sites/connection-failures.ts';
import { executeProviderPlan, type PlanOutcome, tellResult } from './plans.ts';
import {
  needsInput,
  providerDisconnectedExecution,
  providerExecutionRoute,
  providerFailureExecution,
  providerPendingTask,
} from './records.ts';
import { executeProviderSequence } from './sequence/run-sequence.ts';
import { hasApproved, providerToolCallLimit, withApprovedWrites } from './sequence/segment.ts';
import type { ProviderTaskTools } from './task-tools.ts';
import { argumentsToSend } from './tools/arguments.ts';
import { type ChangedLine, changedSince, readBehind } from './tools/changed-since.ts';
import { forbiddenInWords, idsGiven, keptResult } from './tools/results.ts';
import { isResolvedSource, providerSourceIsCurrent } from './tools/source-bindings.ts';
import { toolPolicyOf } from './tools/tool-policy.ts';
import type { PlannerFeedback, ProviderTurnContext } from './types.ts';

/** Sends the call that the user approved, once, and goes on with the sequence in which it came up. */
export function runApprovedProviderPlan(
  tools: ProviderTaskTools,
  held: ProviderPlan,
  context: ProviderTurnContext,
): Promise<TaskExecution> {
  return tools.billConnectedTask(async () => {
    if (!isProviderPlan(held)) throw new Error('The approved provider action is invalid.');
    // It runs under the policy of this moment, not the one under which it was proposed.
    const plan = { ...held, connection: tools.directory.withReviewedProviderCapabilities(held.connection) };
    const refusal = await objection(tools, plan);
    const execution = refusal ? notCarriedOut(plan, refusal) : await runAndResume(tools, plan, context);
    return { ...execution, route: providerExecutionRoute(plan.connection, execution) };
  });
}

/** Whether something is such a plan. One never leaves the runtime, so a look at its outline is enough. */
function isProviderPlan(plan: ProviderPlan): boolean {
  return plan.version === 1 && Boolean(plan.connection) && Boolean(membersOf(plan.tool).name);
}

async function objection(tools: ProviderTaskTools, plan: ProviderPlan): Promise<TaskExecution | null> {
  const { connection, source, sequence } = plan;
  const publishing = tools.publishing();
  const refusal = (reason: Reason, message: string) =>
    providerFailureExecution(connection, message, { reason });
  if (!isResolvedSource([plan.arguments, source])) {
    return refusal(
      'source_reference_unavailable',
      'The article contains an unresolved source reference. Read the source again and prepare a new review.',
    );
  }
  if ((sequence?.toolCallCount ?? 0) >= providerToolCallLimit(tools.productPolicy, source)) {
    return refusal('tool_limit', 'The connected-tool budget has been reached. Start a new task to continue.');
  }
  if (!(await providerSourceIsCurrent(publishing, source).catch(() => false))) {
    return refusal(
      'source_document_changed',
      'The local draft changed or is unavailable. Prepare a new publishing review before approving it.',
    );
  }
  if (!publishing.providerPublishingFeedback({ ...plan, ...sequence })) return null;
  return refusal(
    'source_document_changed',
    'The publication no longer matches the complete source document. Prepare a fresh review.',
  );
}

async function runAndResume(
  tools: ProviderTaskTools,
  plan: ProviderPlan,
  context: ProviderTurnContext,
): Promise<TaskExecution> {
  const { connection, sequence } = plan;
  const inSequence = sequence && { ...plan, sequence };
  const run = () => executeProviderPlan(tools, plan, { ...context, approved: true });
  const sent = await (inSequence ? runUnlessChanged(tools, inSequence, run) : run()).catch((error) =>
    withoutConnection(tools, plan, context, error),
  );
  if ('changed' in sent) return proposeAnew(tools, sent, context);
  const { execution, result, refusal, updatedSource } = sent;
  // The planner may ask in another way.
  const answer = result ?? (sequence && refusal);
  if (!answer) return notCarriedOut(plan, execution);
  approvedStepIsDone(undefined, idsGiven(answer, plan.arguments));
  if (!inSequence) return tellResult(tools, plan, execution, result);

  const made = {
    tool: plan.tool.name,
    arguments: plan.arguments,
    result: keptResult(answer, providerDisplayLabel(connection)),
    picture: answer.picture,
    ...(result && { approval: { status: 'approved', seemsToRead: plan.seemsToRead } as const }),
  };
  const feedback = result ? null : ({ kind: 'provider_read_failed' } as const);
  return goOn(tools, inSequence, context, { made, answer, feedback, updatedSource });
}

/** A plan that came up in a sequence. */
type PlanInSequence = ProviderPlan & Required<Pick<ProviderPlan, 'sequence'>>;

interface CallMade {
  readonly made: ProviderTranscriptEntry;
  readonly answer: McpToolResult;
  readonly feedback?: PlannerFeedback | null;
  readonly updatedSource?: unknown;
}

/** Goes on with the sequence of a plan behind one more call. */
async function goOn(
  tools: ProviderTaskTools,
  plan: PlanInSequence,
  context: ProviderTurnContext,
  { made, answer, feedback = null, updatedSource }: CallMade,
): Promise<TaskExecution> {
  const { connection, sequence, aboutApp, request: message } = plan;
  const planned = plannedAgain(plan, updatedSource);
  const resumed = await executeProviderSequence(
    tools,
    { ...context, ...sequence, connection, aboutApp, planned, message, userRequest: plan.userRequest },
    {
      transcript: [...sequence.transcript, made],
      lastResult: answer,
      plannerFeedback: feedback,
      toolCallCount: sequence.toolCallCount + 1,
    },
  );
  if (!needsInput(resumed)) return resumed;
  // The task that waited for the approval does not know of the call, and would propose it again.
  return { ...resumed, pendingTask: providerPendingTask({ planned, message }, connection, resumed) };
}

/** A plan that was not carried out, as it would undo what another task or another person has made since it was shown. */
interface OutdatedPlan {
  readonly plan: PlanInSequence;
  readonly changed: ChangedLine;
  /** The call that has told of it. */
  readonly made: ProviderTranscriptEntry;
  readonly answer: McpToolResult;
}

/** By connection: of two changes that are approved at once, the second has to see what the first has made. */
const changes = createKeyedLock();

/** Carries out a plan, unless what it takes the place of has changed since it was read. */
async function runUnlessChanged(
  tools: ProviderTaskTools,
  plan: PlanInSequence,
  run: () => Promise<PlanOutcome>,
): Promise<PlanOutcome | OutdatedPlan> {
  const { connection, sequence } = plan;
  const policy = toolPolicyOf(connection, tools.productPolicy);
  const approved = sequence.transcript.filter(({ approval }) => approval);
  const read = readBehind(
    plan,
    sequence.transcript.filter(({ approval }) => !approval),
  );
  const tool = sequence.tools.find(({ name }) => name === read?.tool);
  const asked = read?.arguments ?? {};
  if (!read || !tool || !policy.runsWithoutApproval(tool, asked, true)) return run();

  const release = await changes.acquire(connection.connectionId, getRequestCancellationSignal());
  try {
    const first = await look(tool, asked);
    const lines = first ? changedSince(plan, read, first.made.result, approved) : [];
    if (lines.length === 0) return await run();
    // What differs from one look to the next, such as a count of views, nobody has written.
    const again = await look(tool, asked);
    const linesAgain = again ? changedSince(plan, read, again.made.result, approved) : [];
    // The longest says most: beside a text there may be a mere version.
    const [changed] = lines
      .filter(({ line }) => linesAgain.some((one) => one.line === line))
      .toSorted((one, other) => other.line.length - one.line.length);
    return again && changed ? { plan, changed, ...again } : await run();
  } finally {
    release();
  }

  async function look({ name, inputSchema }: typeof plan.tool, asked: JsonRecord) {
    const { result: answer } = await tools.client
      .callProviderTool(connection, name, await argumentsToSend(inputSchema, asked), {
        readOnly: true,
        operationTimeoutMs: ANSWER_TIMEOUT_MS,
      })
      .catch((error) => {
        // An app that doesn't answer would leave the change in doubt.
        if (tookTooLong(error)) throw error;
        // Where it can't be read, the change itself may still tell why.
        return { result: null };
      });
    if (!answer || answer.isError) return null;
    return { answer, made: { tool: name, arguments: asked, result: keptResult(answer, '') } };
  }
}

async function proposeAnew(
  tools: ProviderTaskTools,
  { plan, changed: { line, isRemoved }, made, answer }: OutdatedPlan,
  context: ProviderTurnContext,
): Promise<TaskExecution> {
  const execution = await goOn(tools, plan, context, { made, answer });
  // It may turn out to be needless.
  if (execution.ok) return execution;
  const what = isRemoved ? 'removed' : 'written';
  const why = `“${cutWords(line, LONGEST_QUOTE)}” was ${what} there since you were shown this, so it has not been done yet.`;
  return { ...execution, message: `${why} ${execution.message ?? ''}`.trim() };
}

const LONGEST_QUOTE = 80;

/**
 * The result when the app is no longer connected. Nothing was sent. An app that was connected again may be
 * another account, so the step is shown once more.
 */
async function withoutConnection(
  tools: ProviderTaskTools,
  plan: ProviderPlan,
  context: ProviderTurnContext,
  error: unknown,
): Promise<PlanOutcome> {
  if (!(error instanceof ConnectionReplaced)) return { execution: unreachable(plan, error) };
  const { directory } = tools;
  if (error.current) {
    const connection = directory.withReviewedProviderCapabilities(
      directory.withReviewedProviderConfiguration(error.current),
    );
    const { execution, ...outcome } = await executeProviderPlan(tools, { ...plan, connection }, context);
    if (execution.reason !== 'permission_required') return { execution, ...outcome };
    const why = `${providerDisplayLabel(connection)} was connected again, perhaps with another account, so this has not been done yet.`;
    return { ...outcome, execution: { ...execution, message: `${why} ${execution.message ?? ''}`.trim() } };
  }
  return { execution: providerDisconnectedExecution(plan.connection) };
}

/** Throws any other failure, and leaves it to the caller to tell what was stopped or may have been sent. */
function unreachable({ connection }: ProviderPlan, error: unknown): TaskExecution {
  const isForCaller = getRequestCancellationSignal()?.aborted || mcpFailure(error).outcomeUnknown;
  const [why, advice] = (!isForCaller && whyNotDone(error)) || [];
  if (!why) throw error;
  const message = `${providerDisplayLabel(connection)} ${why}. Nothing was changed. ${advice}`;
  return providerFailureExecution(connection, message);
}

function whyNotDone(error: unknown): readonly [why: string, advice: string] | null {
  const { httpStatus } = mcpFailure(error);
  const reason = failureReason(error);
  const tryAgain = 'Check your connection, then try again.';
  if (reason === 'credential_required')
    return ['refused this and offers no sign-in', 'Ask its provider what it needs.'];
  const refusal = forbiddenInWords(error);
  if (refusal) return [refusal, 'Check what your account may do there.'];
  if (httpStatus) return [`answered with an error (HTTP ${httpStatus})`, 'Try again later.'];
  if (tookTooLong(error)) return ['took too long to answer', tryAgain];
  return reason === 'network' ? ['could not be reached', tryAgain] : null;
}

/**
 * The result of a step that was not carried out. When an earlier write of the sequence has run, starting over
 * would make it twice.
 */
function notCarriedOut(plan: ProviderPlan, execution: TaskExecution): TaskExecution {
  const { connection, sequence, request: message } = plan;
  if (!sequence || !hasApproved(sequence) || execution.outcomeUnknown) return execution;
  // The task that waited for the approval knows of it, and may go on.
  if (!needsInput(execution)) return { ...execution, message: withApprovedWrites(execution, sequence) };
  const { transcript, toolCallCount } = sequence;
  const app = providerDisplayLabel(connection);
  const providerSequence = { app, transcript, toolCallCount, lastResult: null, plannerFeedback: null };
  const asked = { planned: plannedAgain(plan), message };
  return { ...execution, pendingTask: providerPendingTask(asked, connection, { providerSequence }) };
}

/** The task of a plan, with all that is known of it. */
function plannedAgain({ goal, source, userRequest }: ProviderPlan, updatedSource?: unknown): PlannedTurn {
  return {
    goal: goal ?? { effect: 'state_change' },
    task: {
      source: updatedSource ?? source,
      description: goal?.outcome,
      saidSince: userRequest ? [userRequest] : [],
    },
  };
}
