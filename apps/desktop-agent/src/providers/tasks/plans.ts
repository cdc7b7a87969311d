// A plan is one call. A read runs at once; whatever may change something is shown first, and runs once it is approved.

import { cutWords } from '#shared/ai/told-words.ts';
import type { JsonRecord } from '#shared/checks.ts';
import type { ProviderCall, ProviderPlan } from '#shared/providers/plan.ts';
import type { McpToolResult, ProviderToolResult } from '#shared/providers/tools.ts';
import type { WrittenSource } from '#shared/publishing/contract.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';
import { argumentLabel, recipientsOf, shownArguments } from '../../turns/approvals/shown-arguments.ts';
import { shortDigest } from '../../turns/permissions/permission-key.ts';
import { tellsOtherSecret } from '../../turns/redaction/noted-secrets.ts';
import { providerDisplayLabel } from '../display-label.ts';
import {
  PROVIDER_ACTION,
  providerFailureExecution,
  providerLoginExecution,
  providerManualActionExecution,
  signInExecution,
} from './records.ts';
import type { ProviderTaskTools } from './task-tools.ts';
import { argumentsToSend, redactSensitiveFields, repeatsChange, tellingMask } from './tools/arguments.ts';
import { replacesUnchecked } from './tools/changed-since.ts';
import { withLeftOut } from './tools/left-out.ts';
import { namesAnother, namesOfIds, withNamesOfIds } from './tools/names-of-ids.ts';
import {
  type CostPreview,
  normalizedProviderArguments,
  previewProviderQueryCost,
} from './tools/query-cost.ts';
import { recordsBefore } from './tools/records-before.ts';
import {
  keptResult,
  outputOf,
  providerResultText,
  providerResultUrl,
  refusalInWords,
} from './tools/results.ts';
import { toolPolicyOf } from './tools/tool-policy.ts';
import type { ProviderTask } from './types.ts';

export interface PlanOutcome {
  readonly execution: TaskExecution;
  /** Of a call that succeeded. */
  readonly result?: McpToolResult;
  /** An error that the app gave in answer to a question. */
  readonly refusal?: McpToolResult;
  /** The source after one of its images was uploaded. */
  readonly updatedSource?: unknown;
}

/**
 * Whether a call tells its app a secret that the step has no need of. The message may have told others beside it, so
 * what counts is the goal, and what the person has answered since.
 */
export function tellsNeedlessSecret(
  { planned: { goal, task }, message, userRequest = '' }: ProviderTask,
  args: JsonRecord,
): boolean {
  const answer = userRequest === message ? '' : userRequest;
  return tellsOtherSecret(args, [goal?.outcome || task?.description || message, answer].join('\n'));
}

export function createProviderPlan(
  { productPolicy }: ProviderTaskTools,
  providerTask: ProviderTask,
  call: ProviderCall,
  summary: string,
): ProviderPlan {
  const { planned, message, userRequest, aboutApp, proposedCall } = providerTask;
  const { goal, task } = planned;
  const { connection, tool } = call;
  const risk = toolPolicyOf(connection, productPolicy).providerToolRisk(tool, call.arguments, goal?.effect);
  const isTelling = tellsNeedlessSecret(providerTask, call.arguments);
  // Never the goal: what is approved may be only a step to it.
  const named = `“${tool.title || argumentLabel(tool.name)}” in ${providerDisplayLabel(connection)}`;
  return {
    version: 1,
    connection,
    tool,
    arguments: normalizedProviderArguments(call),
    summary: summary || named,
    risk: risk === 'read_only' && isTelling ? 'state_change' : risk,
    request: message,
    ...(userRequest && { userRequest }),
    goal: goal ?? null,
    source: task?.source ?? null,
    ...(aboutApp && { aboutApp }),
    ...(proposedCall?.named && { named: proposedCall.named }),
  };
}

/**
 * Carries a plan out. Access and cost are checked before the review, and again before the approved call
 * leaves.
 */
export async function executeProviderPlan(
  tools: ProviderTaskTools,
  plan: ProviderPlan,
  { redirectUrl, approved = false }: { readonly redirectUrl?: string; readonly approved?: boolean },
): Promise<PlanOutcome> {
  const { client, productPolicy, publishing } = tools;
  const { connection, tool } = plan;
  const policy = toolPolicyOf(connection, productPolicy);
  const readOnly = policy.leavesNoTrace(tool, plan.arguments);
  const isQuestion = readOnly || policy.seemsToRead(tool, plan.goal?.effect);
  const options = { redirectUrl, readOnly, isQuestion, expectedAccountEmail: plan.accountEmail };
  const failed = (message: string, more?: Partial<TaskExecution>) => ({
    execution: providerFailureExecution(connection, message, more),
  });
  if (connection.accessMode === 'read_only' && !readOnly) {
    return { execution: providerManualActionExecution(connection, plan.summary) };
  }

  const access = await client.prepareProviderToolAuthorization(connection, tool.name, options);
  if (access?.authorizationUrl) return { execution: providerLoginExecution(connection, plan, access) };
  if (access && !access.ok) {
    return failed(
      access.message || 'Google access is unavailable. Reconnect Google Workspace in Connections.',
    );
  }
  const call = async (args: JsonRecord, isRead: boolean) =>
    client.callProviderTool(connection, tool.name, await argumentsToSend(tool.inputSchema, args), {
      ...options,
      readOnly: isRead,
    });
  const cost = await previewProviderQueryCost(plan, (args) => call(args, true));
  if (cost.signIn) return withoutResult(cost.signIn);
  if (cost.error) return failed(cost.error);
  if (plan.risk !== 'read_only' && !approved) {
    const seemsToRead = isQuestion && { seemsToRead: true };
    const held = { ...plan, accountEmail: access?.accountEmail, ...seemsToRead };
    return { execution: approvalChallenge(tools, held, cost.preview ?? null, readOnly) };
  }

  const sent = approved
    ? await publishing().expandApprovedMediaArguments({
        ...plan,
        arguments: policy.approvedProviderOperationArguments(tool, plan.arguments),
      })
    : plan.arguments;
  const outcome = await call(sent, readOnly);
  const { result } = outcome;
  if (!result) return withoutResult(outcome);
  return result.isError ? refused(result) : succeeded(result);

  function withoutResult(outcome: ProviderToolResult): PlanOutcome {
    const execution = signInExecution(connection, plan, outcome);
    if (execution) return { execution };
    return failed(
      outcome.message || 'The provider did not return a usable result. Nothing else was attempted.',
    );
  }

  /**
   * The outcome of a call that was refused. A provider with a set-up tool may only want the user to sign in.
   */
  async function refused(result: McpToolResult): Promise<PlanOutcome> {
    const { setupTool } = connection;
    const setup =
      setupTool && setupTool !== tool.name
        ? await client
            .callProviderTool(connection, setupTool, {}, { redirectUrl, readOnly: true })
            .catch(() => null)
        : null;
    const authorizationUrl = setup?.result && providerResultUrl(setup.result);
    if (authorizationUrl) return withoutResult({ authorizationUrl });
    const why = refusalInWords(result);
    const app = providerDisplayLabel(connection);
    return {
      ...failed(why ? `${app} could not do this: ${why}` : 'The provider could not complete the action.'),
      ...(isQuestion && { refusal: result }),
    };
  }

  async function succeeded(result: McpToolResult): Promise<PlanOutcome> {
    let updatedSource: unknown;
    try {
      updatedSource = await publishing().sourceAfterMediaUpload({ ...plan, ...plan.sequence }, result);
    } catch {
      return failed(
        'WordPress accepted the image upload, but I could not verify its media ID and URL. Check the media library before retrying; the article has not been submitted.',
        { reason: 'media_upload_verification_required', outcomeUnknown: true },
      );
    }
    const { label: provider } = connection;
    const text = providerResultText(result);
    const structured = result.structuredContent !== null;
    runtimeLog.info('connected-provider:execution', {
      provider,
      tool: tool.name,
      messageLength: text.length,
      structured,
      contentCount: result.content.length,
    });
    const execution = {
      ok: true,
      ...PROVIDER_ACTION,
      provider,
      message: text || `${provider} completed the requested action.`,
      ...outputOf(result),
      evidence: { provider, action: tool.title || tool.name, structured },
    };
    return { execution, result, updatedSource };
  }
}

/** Says in words what a call gave that was all there was to do. What the app sent, often mere data, is the output. */
export async function tellResult(
  { ai }: ProviderTaskTools,
  { request, userRequest, goal, tool, aboutApp }: ProviderPlan,
  execution: TaskExecution,
  result?: McpToolResult,
): Promise<TaskExecution> {
  const { ok, action, message = '' } = execution;
  if (!ok || !result) return execution;
  const kept = keptResult(result, '');
  const content = typeof kept === 'string' ? kept : JSON.stringify(kept);
  const output: WrittenSource = { kind: 'document', title: tool.title || tool.name, content };
  const fallback = cutWords(message, 4000);
  // Neither "yes" nor a task of several steps says what this call was to find out.
  const extractedData = { goal: goal?.outcome, ...(aboutApp && { aboutApp }) };
  const summary = await ai
    .summarizeCompletedExecution({
      message: [...new Set([request, userRequest])].filter(Boolean).join('\n\n'),
      execution: { ok, action, output, extractedData },
      fallback,
    })
    .catch(() => '');
  return { ...execution, message: summary && summary !== fallback ? summary : message };
}

/** The result that asks for leave to make a call. */
function approvalChallenge(
  { publishing }: ProviderTaskTools,
  plan: ProviderPlan,
  costPreview: CostPreview | null,
  isRead: boolean,
): TaskExecution {
  const { connection, tool } = plan;
  const transcript = plan.sequence?.transcript;
  const review = publishing().providerPublishingReview(plan);
  const app = providerDisplayLabel(connection);
  const isNext = transcript?.some(({ approval }) => approval) === true;
  // The summary is the AI's, and a tool's result may have dictated it. What will run is said above it.
  const what = tool.title || argumentLabel(tool.name);
  const sent = publishing().mediaApprovalBody(plan);
  const body = redactSensitiveFields(sent);
  const named = namesOfIds(body, transcript, plan.named);
  const isOther = namesAnother(plan.summary, body, named, transcript);
  const summary = review.document
    ? `Review the ${isNext ? 'next ' : ''}proposed action in ${app}`
    : isOther
      ? `“${what}” in ${app}`
      : withoutStop(plan.summary);
  const masked = redactSensitiveFields(sent, tellingMask);
  const told = isRead || plan.seemsToRead ? masked : withLeftOut(tool, masked, transcript);
  const { fields, isWhole } = shownArguments(withNamesOfIds(told, named), tool.inputSchema);
  const before = recordsBefore(body, transcript);
  return {
    ok: false,
    ...PROVIDER_ACTION,
    reason: 'permission_required',
    needsUserInput: true,
    message: [
      // The first sentence is the same for each image and for the text itself.
      review.document
        ? `${summary}. ${withoutStop(plan.summary)}.`
        : whatToAllow(plan, { summary, what, isNext, isRead }),
      costPreview && `Estimated BigQuery processing: ${costPreview.estimatedBytesLabel}.`,
      !isRead &&
        !plan.seemsToRead &&
        replacesUnchecked(plan, transcript) &&
        'It takes the place of what is there by then.',
      plan.unchecked && 'Its inputs could not be checked against what the app expects.',
      isNext &&
        (hasRun(plan) ? 'The very same has been done before.' : 'Earlier approved actions have already run.'),
      isNext ? 'This next action still needs your approval.' : 'Nothing has changed yet.',
    ]
      .filter(Boolean)
      .join(' '),
    permission: {
      action: PROVIDER_ACTION.action,
      risk: plan.risk === 'financial' ? 'financial' : 'state_change',
      domain: new URL(connection.endpoint).hostname,
      scope: approvalScope(plan),
      label: summary,
    },
    subject: { what, where: app, toWhom: recipientsOf(body) },
    approvalPreview: {
      fields,
      ...(!isWhole && { isCut: true }),
      ...(before.length > 0 && { before }),
      ...review,
      provider: connection.label,
      // The heading of a document's reviews is always the same, so each says which of the calls it is.
      summary: review.document ? plan.summary : summary,
      requests: [{ method: 'ACTION', path: tool.title || tool.name, body }],
      costPreview,
    },
    ...(isNext && { hasEarlierSteps: true }),
    providerPlan: { ...plan, ...(isOther && { summary }), named },
  };
}

const withoutStop = (sentence: string) => sentence.replace(/\.$/, '');

/** What the person is asked: whether an app may look something up, or to review a change. */
function whatToAllow(
  { connection, goal, seemsToRead }: ProviderPlan,
  {
    summary,
    what,
    isNext,
    isRead,
  }: {
    readonly summary: string;
    readonly what: string;
    readonly isNext: boolean;
    readonly isRead: boolean;
  },
): string {
  const isForAnswer = goal?.effect === 'read';
  if (!isForAnswer && !seemsToRead) return `${summary} is ready for your review.`;
  const why = isForAnswer ? 'to answer this' : isNext ? 'next' : 'first';
  const more = isRead ? '' : ' It may do more than read.';
  return `Let ${providerDisplayLabel(connection)} run “${what}” ${why}?${more}`;
}

function hasRun({ tool, arguments: args, sequence }: ProviderPlan): boolean {
  const call = { tool: tool.name, arguments: args };
  return sequence?.transcript.some((entry) => repeatsChange(call, entry)) === true;
}

function approvalScope({ connection, tool, arguments: args }: ProviderCall): string {
  const call = JSON.stringify({ connection: connection.connectionId, tool: tool.name, arguments: args });
  return shortDigest(call);
}
