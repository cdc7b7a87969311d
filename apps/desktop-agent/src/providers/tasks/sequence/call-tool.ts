// A step that calls a tool. A read is made at once; the first write ends the segment as a plan to approve.
import { type JsonRecord, membersOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { PROVIDER_EVIDENCE_TOOL } from '#shared/policy/evidence/planner-tools.ts';
import type { ProviderCall, ProviderPlan } from '#shared/providers/plan.ts';
import type { McpToolResult, ProviderToolResult } from '#shared/providers/tools.ts';
import { requireProviderEvidencePolicy } from '../../../hosted/ai/provider-evidence.ts';
import { createProviderPlan, executeProviderPlan, tellsNeedlessSecret } from '../plans.ts';
import { noResult, signInExecution } from '../records.ts';
import {
  argumentsToSend,
  checkProviderArguments,
  declaredArguments,
  MAX_ARGUMENT_BYTES,
  providerCallKey,
  repeatsChange,
  safeArguments,
  withLocalTimes,
} from '../tools/arguments.ts';
import { normalizedProviderArguments, previewProviderQueryCost } from '../tools/query-cost.ts';
import { keptResult } from '../tools/results.ts';
import { bindProviderSourceArguments } from '../tools/source-bindings.ts';
import type { PlannerFeedback } from '../types.ts';
import type { PlannerStep } from './ask-planner.ts';
import { providerEvidenceTool, readProviderEvidence } from './evidence-reader.ts';
import {
  diagnosticName,
  type Ending,
  fail,
  failForToolLimit,
  isIdleAgain,
  projectedEvidence,
  readTool,
  reject,
  type Segment,
  warn,
} from './segment.ts';
import type { Standing } from './standing.ts';

/** A call whose arguments have passed every check. */
interface CheckedCall extends ProviderCall {
  readonly summary: string;
  readonly unchecked?: boolean;
}

export async function callTool(segment: Segment, standing: Standing, step: PlannerStep): Promise<Ending> {
  const { label, task, policy } = segment;
  const call = await checkCall(segment, standing, step);
  if (!call || 'ok' in call) return call;

  const isRead =
    policy.runsWithoutApproval(call.tool, call.arguments, !segment.isRead) &&
    !tellsNeedlessSecret(task, call.arguments);
  const mayBeRead = () =>
    policy.isReadOnlyProviderTool(call.tool, call.arguments) ||
    policy.possibleReads(task.tools).includes(call.tool);
  const mayAsk = !task.readOnly && (!segment.isRead || mayBeRead());
  if (!isRead && !mayAsk) {
    const message = `${label} requested an action that was not verified as read-only. Nothing was changed.`;
    return fail(segment, 'unsafe_read', message);
  }
  const repeated = repeatedEntry(segment, call, isRead);
  if (repeated >= 0) return repeatedCall(segment, repeated);
  if (segment.toolCallCount >= segment.limits.toolCalls) return failForToolLimit(segment);
  return isRead ? read(segment, call) : holdForApproval(segment, call);
}

/** Where in the transcript the answer to this call stands already; -1 when it is to be made. */
function repeatedEntry(segment: Segment, { tool, arguments: args }: CheckedCall, isRead: boolean): number {
  const { policy, transcript, idleAt } = segment;
  const call = { tool: tool.name, arguments: args };
  const key = providerCallKey(call);
  const earlier = transcript.findLastIndex(
    (entry) => providerCallKey(entry) === key || repeatsChange(call, entry),
  );
  const isChange = !isRead && !segment.isRead;
  // After a write the same question may have another answer. Many servers don't say which tools only ask.
  const mayTellMore = isRead || (isChange && policy.mayOnlyRead(tool));
  if (mayTellMore && transcript.findLastIndex(({ approval }) => approval) > earlier) return -1;
  // Two of the same may be wanted: the planner has to insist on it, and the person to agree.
  return isChange && idleAt.get('call') === transcript.length ? -1 : earlier;
}

async function checkCall(
  segment: Segment,
  standing: Standing,
  step: PlannerStep,
): Promise<CheckedCall | Ending> {
  const { label, task, transcript } = segment;
  const { connection } = task;
  const source = task.planned.task?.source;
  const tool = task.tools.find(({ name }) => name === step.tool.name);
  if (!tool)
    return fail(
      segment,
      'unavailable_tool',
      `${label} requested an unavailable action. Nothing was changed.`,
    );

  let written: JsonRecord | null;
  try {
    written = safeArguments(bindProviderSourceArguments(step.arguments, source));
  } catch (error) {
    return reject(segment, invalidArguments(errorMessage(error)), 'invalid_source_reference');
  }
  if (!written) {
    const fault = `Arguments must be a safe JSON object of at most ${MAX_ARGUMENT_BYTES} bytes.`;
    return reject(segment, invalidArguments(fault));
  }

  const publishing = segment.tools.publishing();
  const proposed = { connection, tool, arguments: written, source, transcript };
  const unfit = publishing.providerPublishingFeedback(proposed);
  if (unfit) return objectToContent(segment, unfit, PUBLISHING_FAILURES);
  // An image that the site doesn't have yet goes first.
  const upload = publishing.providerMediaPrerequisite(proposed);
  const chosen = upload?.arguments ?? written;
  const unsent = publishing.providerMediaFeedback({ ...proposed, arguments: chosen });
  if (unsent) return objectToContent(segment, unsent, MEDIA_FAILURES);

  const declared = membersOf(tool.inputSchema.properties);
  const bound = Object.entries(standing.verifiedInputs).filter(([field]) => Object.hasOwn(declared, field));
  if (bound.some(([field, value]) => Object.hasOwn(chosen, field) && chosen[field] !== value)) {
    return reject(segment, { kind: 'discovery_binding_conflict' });
  }
  const known = declaredArguments(tool.inputSchema, { ...chosen, ...Object.fromEntries(bound) });
  // A planner that insists has them left out: then nothing is shown or told that the app would not get.
  if (known.error && !isIdleAgain(segment, `${tool.name}: ${known.error}`)) {
    return reject(segment, invalidArguments(known.error));
  }
  const call = { connection, tool, arguments: known.declared };
  const { error, unchecked } = await checkProviderArguments(tool.inputSchema, call.arguments);
  if (error) return reject(segment, invalidArguments(error));
  if (unchecked) warn(segment, 'provider_schema_unreadable', { tool: diagnosticName(tool.name) });
  const summary = upload?.summary || step.summary || step.message;
  const seen = JSON.stringify([task.message, task.userRequest, source, transcript]);
  return { ...call, arguments: withLocalTimes(normalizedProviderArguments(call), seen), summary, unchecked };
}

function invalidArguments(fault: string): PlannerFeedback {
  return { kind: 'invalid_arguments', validationError: fault.slice(0, 2000) };
}

type ContentFailures = Readonly<Partial<Record<PlannerFeedback['kind'], string>>>;

const PUBLISHING_FAILURES: ContentFailures = {
  source_format_unavailable:
    'The source document’s formatting was unavailable. Read the formatted source again before publishing.',
};

const MEDIA_FAILURES: ContentFailures = {
  source_format_unavailable:
    "The source document's rich content was unavailable. Read the formatted source again before publishing so its layout and images are preserved.",
  media_adapter_unavailable:
    'This connected tool does not support uploading the saved document images. No article or image was submitted.',
};

/** Refuses a text that can't be published. What the planner can mend, it is told. */
function objectToContent(segment: Segment, feedback: PlannerFeedback, failures: ContentFailures) {
  const message = failures[feedback.kind];
  return message ? fail(segment, feedback.kind, message) : reject(segment, feedback);
}

async function holdForApproval(segment: Segment, call: CheckedCall): Promise<Ending> {
  const { tools, task, transcript, toolCallCount } = segment;
  const { originalCommand, saidSince } = task.planned.task ?? {};
  const later: Partial<ProviderPlan> = {
    // Whoever goes on after the approval has no conversation to look it up in.
    request: originalCommand || task.message,
    userRequest: saidSince?.join('\n\n') || task.userRequest || task.message,
    unchecked: call.unchecked,
    sequence: { tools: task.tools, requestedSiteOrigin: task.requestedSiteOrigin, transcript, toolCallCount },
  };
  const plan = { ...createProviderPlan(tools, task, call, call.summary), ...later };
  return (await executeProviderPlan(tools, plan, { redirectUrl: task.redirectUrl })).execution;
}

async function read(segment: Segment, call: ProviderCall): Promise<Ending> {
  const { label, task } = segment;
  const { name, inputSchema } = call.tool;
  const cost = await previewProviderQueryCost(call, (args) => readTool(segment, name, args));
  // The planner hears of a query that is too dear as of any refused read, and may narrow it.
  const outcome: ProviderToolResult = cost.error
    ? { result: { isError: true, content: [{ type: 'text', text: cost.error }], structuredContent: null } }
    : (cost.signIn ?? (await readTool(segment, name, await argumentsToSend(inputSchema, call.arguments))));
  segment.diagnostics.push({ tool: diagnosticName(name), outcome: categoryOf(outcome) });

  const signIn = signInExecution(
    task.connection,
    { request: task.message, goal: task.planned.goal },
    outcome,
  );
  if (signIn) return signIn;
  if (!outcome.result) {
    return fail(segment, 'missing_tool_result', outcome.message || noResult(label));
  }
  keepResult(segment, name, call.arguments, outcome.result);
  return null;
}

function categoryOf({
  reconnectRequired,
  unauthorized,
  authorizationUrl,
  result,
}: ProviderToolResult): string {
  if (reconnectRequired || unauthorized) return 'reconnect';
  if (authorizationUrl) return 'login';
  if (!result) return 'no_result';
  return result.isError ? 'error' : 'ok';
}

export function keepResult(segment: Segment, tool: string, args: JsonRecord, result: McpToolResult): void {
  segment.toolCallCount++;
  const { picture } = result;
  segment.transcript.push({ tool, arguments: args, result: keptResult(result, segment.label), picture });
  if (result.isError) {
    segment.plannerFeedback = { kind: 'provider_read_failed' };
    // "There is no such note" may be all there is to say. The verifier judges that.
    segment.lastResult ??= result;
  } else {
    segment.lastResult = result;
  }
}

/**
 * Reads a page of an earlier result. One may be read again only once it no longer fits into what the planner is sent.
 */
export async function readEvidence(segment: Segment, step: PlannerStep): Promise<Ending> {
  const { tools, transcript } = segment;
  const args = safeArguments(step.arguments);
  if (!args || (await checkProviderArguments(providerEvidenceTool.inputSchema, args)).error) {
    return reject(segment, { kind: 'invalid_evidence_selection' });
  }
  const call = { tool: PROVIDER_EVIDENCE_TOOL, arguments: args };
  const earlier = transcript.findLastIndex((entry) => providerCallKey(entry) === providerCallKey(call));
  if (earlier >= 0 && projectedEvidence(segment)[earlier]?.resultIncluded)
    return repeatedCall(segment, earlier);
  const result = readProviderEvidence(requireProviderEvidencePolicy(tools.productPolicy), transcript, args);
  transcript.push({ ...call, result });
  segment.diagnostics.push({ tool: call.tool, outcome: 'isError' in result ? 'error' : 'ok' });
  return null;
}

function repeatedCall(segment: Segment, earlier: number): Ending | Promise<Ending> {
  reject(segment, {
    kind: 'duplicate_call',
    resultRef: `result-${earlier}`,
    evidenceTool: PROVIDER_EVIDENCE_TOOL,
  });
  if (!isIdleAgain(segment, 'call')) return null;
  return fail(
    segment,
    'repeated_call',
    `${segment.label} could not make progress beyond already available evidence.`,
  );
}
