// A segment is one stretch of a sequence: it ends with an answer, a question, an approval or a failure.
// Here is what it remembers, and the ways in which it fails.

import { appendDiagnosticEvent } from '#common/logs/profile-logs.ts';
import { cutWords } from '#shared/ai/told-words.ts';
import {
  isFilledText,
  isIntegerWithin,
  isRecord,
  type JsonRecord,
  listOf,
  membersOf,
  textOf,
  type Unread,
} from '#shared/checks.ts';
import { evidenceBytes } from '#shared/policy/evidence/describe-evidence.ts';
import { PROVIDER_EVIDENCE_TOOL } from '#shared/policy/evidence/planner-tools.ts';
import type { ProviderTranscriptEntry, Transcript } from '#shared/providers/plan.ts';
import type { KeptPicture, McpToolResult, ProviderToolResult } from '#shared/providers/tools.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { currentExecution } from '../../../execution/scope.ts';
import { providerEvidenceContext } from '../../../hosted/ai/provider-evidence.ts';
import type { ProductPolicy } from '../../../hosted/policy/product-policy.ts';
import { runtimeLog } from '../../../runtime/runtime-log.ts';
import { argumentLabel } from '../../../turns/approvals/shown-arguments.ts';
import { httpStatusOf } from '../../client/failures.ts';
import { sanitizeToolResult } from '../../client/sanitize.ts';
import { providerDisplayLabel } from '../../display-label.ts';
import { canContinueDelegatedBrowserTask } from '../missing-route.ts';
import { noResult, providerFailureExecution } from '../records.ts';
import type { ProviderTaskTools } from '../task-tools.ts';
import { redactSensitiveFields, safeArguments } from '../tools/arguments.ts';
import { isErrorEntry, isRefusedEntry } from '../tools/results.ts';
import { contentSourceImages } from '../tools/source-bindings.ts';
import { type ToolPolicy, toolPolicyOf } from '../tools/tool-policy.ts';
import type { PlannerFeedback, ProviderSequenceCheckpoint, ProviderTask } from '../types.ts';

const MAX_PROVIDER_TOOL_CALLS = 24;
const MAX_CALLS_WITH_IMAGES = 72;
const MAX_PROVIDER_PLANNER_ATTEMPTS = 48;

/** Failures after which the browser may still do the task. */
const ROUTE_FAILURES = ['planner_blocked', 'discovery_failed', 'unavailable_tool', 'missing_tool_result'];

export interface Segment {
  readonly tools: ProviderTaskTools;
  readonly task: ProviderTask;
  readonly policy: ToolPolicy;
  /** The provider's name in messages. */
  readonly label: string;
  readonly isRead: boolean;
  /** Tools whose results are context, never evidence of what was asked. */
  readonly prerequisiteTools: readonly string[];
  readonly limits: {
    readonly plannerAttempts: number;
    readonly toolCalls: number;
    /** Reads after which the user gets what there is so far. */
    readonly readBatch: number | undefined;
    readonly batchEvidenceReads: number | undefined;
  };
  /** Above 0 when the user asked for more after a partial answer. */
  readonly readBatchStartCount: number;
  /** How many entries earlier segments left. */
  readonly firstResultIndex: number;

  readonly transcript: ProviderTranscriptEntry[];
  lastResult: McpToolResult | null;
  plannerFeedback: PlannerFeedback | null;
  toolCallCount: number;
  plannerAttemptCount: number;
  /** The verifier's last no. */
  rejection: Rejection | null;
  /** For each kind of idle step, the length of the transcript when the planner last took one. */
  readonly idleAt: Map<string, number>;
  /** Names of the tools that the planner was shown when it gave up. */
  readonly givenUpOn: Set<string>;

  /** For the log: names and outcomes, never what was sent or received. */
  readonly rejectedSteps: string[];
  readonly diagnostics: JsonRecord[];
}

interface Rejection {
  readonly verificationReason: string;
  readonly resultReadCount: number;
  readonly needsNewRead: boolean;
  readonly correctionCount: number;
}

/** What comes of a step: the end of the segment, or null when the planner is to be asked again. */
export type Ending = TaskExecution | null;

export function providerToolCallLimit(policy: ProductPolicy, source: unknown): number {
  const budgets = policy.requireFeatureProductPolicy('executionBudgets');
  const base = Math.min(
    MAX_PROVIDER_TOOL_CALLS,
    budgets.providerToolCallsExtended ?? budgets.providerToolCalls,
  );
  return Math.min(MAX_CALLS_WITH_IMAGES, base + 2 * contentSourceImages(source).length);
}

export function openSegment(
  tools: ProviderTaskTools,
  task: ProviderTask,
  checkpoint: ProviderSequenceCheckpoint,
): Segment {
  const { productPolicy } = tools;
  const { connection, planned } = task;
  const { transcript, toolCallCount, lastResult, plannerFeedback } = checkpoint;
  const budgets = productPolicy.requireFeatureProductPolicy('executionBudgets');
  const { resourceDiscovery, documentationTools = [] } = connection.reviewedCapabilities ?? {};
  const isRead = planned.goal?.effect === 'read';
  const readBatchStartCount = (isRead && checkpoint.readBatchStartCount) || 0;
  const attempts = budgets.providerPlannerAttemptsExtended ?? budgets.providerPlannerAttempts;
  return {
    tools,
    task,
    policy: toolPolicyOf(connection, productPolicy),
    label: providerDisplayLabel(connection),
    isRead,
    prerequisiteTools: [...(resourceDiscovery ? [resourceDiscovery.tool] : []), ...documentationTools],
    limits: {
      plannerAttempts: Math.min(MAX_PROVIDER_PLANNER_ATTEMPTS, attempts),
      toolCalls: providerToolCallLimit(productPolicy, planned.task?.source) + readBatchStartCount,
      readBatch: budgets.providerReadBatchToolCalls,
      batchEvidenceReads: budgets.providerReadBatchEvidenceCalls,
    },
    readBatchStartCount,
    firstResultIndex: transcript.length,
    transcript: [...transcript],
    lastResult,
    plannerFeedback,
    toolCallCount,
    plannerAttemptCount: 0,
    rejection: null,
    idleAt: new Map(),
    givenUpOn: new Set(),
    rejectedSteps: [],
    diagnostics: transcript.map((entry) => ({
      tool: diagnosticName(entry.tool),
      outcome: isErrorEntry(entry) ? 'prior_error' : 'prior_ok',
    })),
  };
}

/** Parses what a waiting task kept. Of anything else it makes the beginning of a sequence. */
export function parseCheckpoint(kept: unknown): ProviderSequenceCheckpoint {
  const {
    app,
    transcript: entries,
    lastResult,
    plannerFeedback,
    toolCallCount,
    readBatchStartCount,
  } = membersOf(kept as Unread<ProviderSequenceCheckpoint>);
  const transcript = listOf(entries)
    .map(membersOf)
    .flatMap(({ tool, arguments: args, result, picture, approval }): ProviderTranscriptEntry[] => {
      if (!isFilledText(tool)) return [];
      const shown = isRecord(picture) && { picture: picture as object as KeptPicture };
      const entry = { tool: tool.slice(0, 160), arguments: safeArguments(args), result, ...shown };
      const { status, isOfEarlierStep, seemsToRead } = membersOf(approval);
      if (status !== 'approved') return [entry];
      const marks = {
        isOfEarlierStep: isOfEarlierStep === true || undefined,
        seemsToRead: seemsToRead === true || undefined,
      };
      return [{ ...entry, approval: { status, ...marks } }];
    });
  const calls = Math.max(transcript.filter(isProviderCall).length, Number(toolCallCount) || 0);
  const { kind } = membersOf(plannerFeedback);
  return {
    ...(isFilledText(app) && { app }),
    transcript,
    lastResult: isRecord(lastResult) ? sanitizeToolResult(lastResult) : null,
    plannerFeedback: isFilledText(kind) ? (plannerFeedback as object as PlannerFeedback) : null,
    toolCallCount: calls,
    ...(isIntegerWithin(readBatchStartCount, 1, calls) && { readBatchStartCount }),
  };
}

/**
 * What a task has done so far, for another app. What was done in one stays known when it goes on there. The
 * tools of both may have the same names, so those of the other app are told with its name.
 */
export function checkpointFor(
  app: string,
  checkpoint: ProviderSequenceCheckpoint,
): ProviderSequenceCheckpoint {
  const { app: before, transcript } = checkpoint;
  if (!before || before === app) return checkpoint;
  const nameNow = (tool: string) => {
    if (tool.startsWith(`${app}: `)) return tool.slice(app.length + 2);
    const isTold = tool === PROVIDER_EVIDENCE_TOOL || tool.includes(': ');
    return isTold ? tool : `${before}: ${tool}`;
  };
  return {
    ...checkpoint,
    transcript: transcript.map((entry) => ({ ...entry, tool: nameNow(entry.tool) })),
    lastResult: null,
    plannerFeedback: null,
  };
}

/**
 * Where the next step of a task begins: it knows what was changed for the steps before it. A small model does all that
 * was asked in the first one, and would do it again.
 */
export function checkpointAfterSteps(approvedCalls: unknown): ProviderSequenceCheckpoint {
  const checkpoint = parseCheckpoint(approvedCalls);
  const transcript = checkpoint.transcript.map(({ picture: _, ...entry }) => ({
    ...entry,
    approval: { ...entry.approval, status: 'approved', isOfEarlierStep: true } as const,
  }));
  return { ...checkpoint, transcript, toolCallCount: transcript.length };
}

export function providerSequenceCheckpoint(segment: Segment): ProviderSequenceCheckpoint {
  const { label: app, transcript, lastResult, plannerFeedback, toolCallCount } = segment;
  return structuredClone({ app, transcript, lastResult, plannerFeedback, toolCallCount });
}

/** Whether an entry counts as a call to the provider. Reading what is stored costs none. */
export function isProviderCall({ tool }: ProviderTranscriptEntry): boolean {
  return tool !== PROVIDER_EVIDENCE_TOOL;
}

/** Whether the person has approved a call of this step. */
export function hasApproved({ transcript }: { readonly transcript: Transcript }): boolean {
  return transcript.some(({ approval }) => approval && !approval.isOfEarlierStep);
}

/**
 * What this step has changed. Where a server says of no tool what it does, a mere look was approved, too, and what the app
 * refused has changed nothing.
 */
export function changesIn({ transcript }: { readonly transcript: Transcript }): Transcript {
  return transcript.filter(
    (entry) =>
      entry.approval &&
      !entry.approval.isOfEarlierStep &&
      !entry.approval.seemsToRead &&
      !isRefusedEntry(entry),
  );
}

/**
 * Reads with a tool of the provider. A call that fails has no result. Beside a change, one at which the server itself
 * fails counts as refused: the change may do without it.
 */
export function readTool(
  { tools, task, label, isRead }: Segment,
  tool: string,
  args: unknown,
): Promise<ProviderToolResult> {
  const options = { redirectUrl: task.redirectUrl, readOnly: true };
  return tools.client.callProviderTool(task.connection, tool, args, options).catch((error) => {
    const status = httpStatusOf(error);
    if (isRead || !(status >= 500)) return { message: noResult(label, error) };
    const text = `The server answered with an error (HTTP ${status}).`;
    return { result: { isError: true, content: [{ type: 'text', text }], structuredContent: null } };
  });
}

/** Turns a step down and tells the planner why. */
export function reject(segment: Segment, feedback: PlannerFeedback, logged: string = feedback.kind): null {
  segment.rejectedSteps.push(logged);
  segment.plannerFeedback = feedback;
  return null;
}

/** Notes a step that brings nothing new. True for the second of its kind without any progress in between. */
export function isIdleAgain({ idleAt, transcript }: Segment, kind: string): boolean {
  const isAgain = idleAt.get(kind) === transcript.length;
  idleAt.set(kind, transcript.length);
  return isAgain;
}

export function diagnosticName(name: string): string {
  return /^[a-z_][\w./-]{0,159}$/i.test(name) ? name : 'nonstandard_name';
}

export function warn(
  { toolCallCount, plannerAttemptCount, rejectedSteps }: Segment,
  event: string,
  more?: object,
) {
  const line = { event, toolCallCount, plannerAttemptCount, rejectedSteps, ...more };
  runtimeLog.event(line, 'warn');
  return line;
}

/** Ends the segment as failed. After an approved write it never invites a second try unwarned. */
export async function fail(
  segment: Segment,
  code: string,
  message: string,
  more: Partial<TaskExecution> = {},
): Promise<TaskExecution> {
  const { tools, task, diagnostics, toolCallCount } = segment;
  const event = warn(segment, 'provider_sequence_failed', {
    code,
    diagnostics,
    evidence: evidenceSizes(segment),
  });
  if (!currentExecution()?.privateSession) await appendDiagnosticEvent(tools.rootDir, event).catch(() => {});

  const failure = providerFailureExecution(task.connection, message, { routeUnavailable: false, ...more });
  if (changesIn(segment).length > 0) return afterApprovedWrite(failure, segment);
  const routeUnavailable =
    (code === 'planner_blocked' && toolCallCount === 0) ||
    (ROUTE_FAILURES.includes(code) && canContinueDelegatedBrowserTask(tools, task, task.connection));
  return { ...failure, routeUnavailable };
}

/** The failure of a task after an approved write, with a warning that something may have changed, unless it has one. */
function afterApprovedWrite(failure: TaskExecution, segment: Segment): TaskExecution {
  if (failure.outcomeUnknown) return failure;
  const message = `${withApprovedWrites(failure, segment)} Check the connected account before retrying.`;
  return { ...failure, message, outcomeUnknown: true };
}

/** What is said of a failure, and what ran before it. */
export function withApprovedWrites(
  { message }: TaskExecution,
  sequence: { readonly transcript: Transcript },
): string {
  const ran = new Set(changesIn(sequence).map(named));
  if (ran.size === 0) return textOf(message);
  const told = textOf(message).replace(' Nothing was changed.', '');
  return `${told}\n\nAn approved action already ran (${[...ran].join(', ')}).`;
}

/** A tool call in words. "Create task" alone would not tell which of two was created. */
function named({ tool, arguments: args }: ProviderTranscriptEntry): string {
  const texts = Object.values(membersOf(redactSensitiveFields(args))).filter(
    (one) => typeof one === 'string',
  );
  return [`“${argumentLabel(tool)}”`, cutWords(texts.join(', '), 80)].filter(Boolean).join(': ');
}

export function failForToolLimit(segment: Segment): Promise<TaskExecution> {
  const reached = `${segment.label} reached the connected-tool step limit before I could verify the result.`;
  return changesIn(segment).length > 0
    ? fail(
        segment,
        'tool_limit',
        `${reached} Check the connected account before retrying; an approved action may already have taken effect.`,
        { reason: 'provider_verification_unavailable', needsUserInput: false, outcomeUnknown: true },
      )
    : fail(
        segment,
        'tool_limit',
        `${reached} Please provide an exact page or record link, or a narrower target, so I can retry. No write action was run in this step.`,
        { reason: 'provider_input_required', needsUserInput: true, outcomeUnknown: false },
      );
}

/** The transcript as the AI gets it. */
export function projectedEvidence({ tools, transcript, prerequisiteTools }: Segment) {
  return providerEvidenceContext(tools.productPolicy, transcript, { prerequisiteTools });
}

function evidenceSizes(segment: Segment) {
  try {
    const projected = projectedEvidence(segment);
    return {
      entries: segment.transcript.length,
      retainedBytes: evidenceBytes(segment.transcript),
      projectedBytes: evidenceBytes(projected),
      omittedResults: projected.filter(({ resultIncluded }) => !resultIncluded).length,
    };
  } catch {
    return { budgetExceeded: true };
  }
}
