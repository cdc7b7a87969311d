// The planner claims to be done. No answer leaves before the verifier has found it in the evidence.

import type { VerificationHistory } from '#shared/ai/facts/told.ts';
import { isOneOf, membersOf, type Unread } from '#shared/checks.ts';
import { failureFacts } from '#shared/coded-error.ts';
import { localTime } from '#shared/local-time.ts';
import type { McpToolResult } from '#shared/providers/tools.ts';
import type { WrittenSource } from '#shared/publishing/contract.ts';
import { sanitizeNextActions } from '#shared/tasks/next-actions.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { ProviderResults } from '../../../hosted/ai/provider-evidence.ts';
import { PROVIDER_ACTION } from '../records.ts';
import {
  isErrorEntry,
  keptResult,
  outputOf,
  providerResultText,
  verifiedProviderResultUrl,
} from '../tools/results.ts';
import type { PlannerFeedback } from '../types.ts';
import { completionFeedback, type PlannerStep } from './ask-planner.ts';
import {
  changesIn,
  type Ending,
  fail,
  isIdleAgain,
  isProviderCall,
  providerSequenceCheckpoint,
  reject,
  type Segment,
} from './segment.ts';
import type { Standing } from './standing.ts';

const LOGGED_CODES = [
  'AI_RESPONSE_INVALID',
  'AI_RESPONSE_INCOMPLETE',
  'PROVIDER_CONTEXT_BUDGET',
  'SOURCE_VERIFICATION_FAILED',
  'PRODUCT_POLICY_UNAVAILABLE',
  'ai_usage_budget_exceeded',
  'AI_SPEND_BUDGET_EXCEEDED',
  'AI_RESEARCH_BUDGET_EXCEEDED',
];

export async function complete(segment: Segment, standing: Standing, step: PlannerStep): Promise<Ending> {
  const { label, lastResult } = segment;
  if (!standing.completionAllowed || !lastResult) {
    const isAgain = isIdleAgain(segment, 'completion');
    // Told once that nothing was changed, the planner may insist that nothing has to be. The verifier judges that.
    const mayInsist = isAgain && standing.lacksOnlyChange;
    if (!mayInsist || !lastResult) return tooEarly(segment, standing, isAgain);
  }
  const answer = step.message || providerResultText(lastResult);
  const verdict = await verify(segment, standing, answer);
  if (!verdict) return failUnverified(segment, lastResult);
  if (verdict.accepted) return verifiedAnswer(segment, standing, lastResult, { ...step, message: answer });

  segment.rejection = verdict.rejection;
  reject(segment, completionFeedback(segment));
  if (!standing.resultScope || verdict.rejection.correctionCount < 2) return null;
  return fail(segment, 'unverified_partial_result', `${label}'s limited result could not be verified.`);
}

function tooEarly(
  segment: Segment,
  { isDiscoveryIncomplete, resultReadCount, inventory }: Standing,
  isAgain: boolean,
) {
  const feedback: PlannerFeedback =
    isDiscoveryIncomplete && resultReadCount === 0
      ? { kind: 'discovery_incomplete', tool: inventory.contract?.tool ?? '' }
      : completionFeedback(segment);
  reject(segment, feedback, 'completion_without_new_evidence');
  if (!isAgain) return null;
  const { label, task } = segment;
  const message =
    task.planned.goal?.effect === 'state_change'
      ? `I could not complete this change in ${label}. Nothing was changed.`
      : `${label} could not obtain additional verified records for this request.`;
  return fail(segment, 'missing_new_evidence', message);
}

/** Has an answer checked. Null when there is no verdict. */
async function verify(segment: Segment, standing: Standing, answer: string) {
  const { resultReadCount } = standing;
  let verificationFailure: ReturnType<typeof loggedFailure> | undefined;
  const reply = await segment.tools.ai
    .verifyTaskEvidenceWithAI(verifierFacts(segment, standing, answer))
    .catch((error: unknown) => {
      verificationFailure = loggedFailure(error);
    });
  const { accepted = false, correctionCount = 0, requireNewRead = false } = reply?.acceptance ?? {};
  segment.diagnostics.push({
    verificationFailure,
    verification: !reply?.ok ? 'unavailable' : accepted ? 'accepted' : 'rejected',
    satisfiesRequest: reply?.data.satisfies_request ?? false,
    confidence: reply?.data.confidence ?? 0,
    resultReadCount,
  });
  if (!reply?.ok) return null;
  const rejection = {
    verificationReason: reply.data.reason.slice(0, 1200),
    resultReadCount,
    needsNewRead: requireNewRead,
    correctionCount,
  };
  return { accepted, rejection };
}

function verifierFacts(segment: Segment, { resultReadCount, resultScope }: Standing, answer: string) {
  const { task, transcript, rejection, prerequisiteTools } = segment;
  const { title, html } = membersOf(membersOf(task.planned.task?.source as Unread<WrittenSource>).document);
  const { contentPublishing } = segment.policy.reviewed;
  return {
    // What was said since may have changed it.
    request: [...new Set([task.message, task.userRequest])].filter(Boolean).join('\n\n'),
    answer,
    verificationContext: 'connected_provider',
    verificationHistory: {
      resultReadCount,
      previousRejectedReadCount: rejection?.resultReadCount ?? null,
      correctionCount: rejection?.correctionCount ?? 0,
    } satisfies VerificationHistory,
    conversationMessages: task.conversationMessages ?? [],
    evidenceCache: {
      url: task.connection.websiteUrl ?? '',
      title: `${segment.label} connected-provider results`,
      extractedData: {
        goal: task.planned.goal ?? null,
        localNow: localTime(),
        ...(task.aboutApp && { aboutApp: task.aboutApp }),
        transcript,
        ...(resultScope && { resultScope }),
        ...(Boolean(html) && { sourceDocument: { title, html } }),
        ...(contentPublishing && { reviewedProviderContract: contentPublishing }),
      } satisfies ProviderResults,
      visibleText: '',
    },
    providerEvidence: { prerequisiteTools },
    allowDomainKnowledge: false,
  };
}

function loggedFailure(error: unknown) {
  const { code, status } = failureFacts(error);
  return {
    code: isOneOf(code, LOGGED_CODES) ? code : 'verification_request_failed',
    status: Number.isInteger(status) ? status : null,
  };
}

function failUnverified(segment: Segment, lastResult: McpToolResult): Promise<TaskExecution> {
  const { label } = segment;
  const code = 'verification_unavailable';
  if (changesIn(segment).length === 0) {
    return fail(segment, code, `${label}'s result could not be verified. No completion was claimed.`);
  }
  const url = resultLink(segment, lastResult);
  return fail(
    segment,
    code,
    `${label} returned a response to your approved action, but I could not verify the result. Check the connected account before retrying; the action may already have taken effect.`,
    {
      reason: 'provider_verification_unavailable',
      outcomeUnknown: true,
      ...outputOf(lastResult),
      ...(url && { url }),
    },
  );
}

function resultLink({ tools, task, transcript, label }: Segment, lastResult: McpToolResult): string | null {
  const last = transcript.slice(-1).map((entry) => ({ ...entry, result: keptResult(lastResult, label) }));
  const publication = tools.publishing().providerPublicationContext(task.connection, last);
  return verifiedProviderResultUrl(lastResult, publication?.url);
}

function verifiedAnswer(
  segment: Segment,
  { resultScope }: Standing,
  lastResult: McpToolResult,
  { message, nextActions }: PlannerStep,
): TaskExecution {
  const { label, transcript, toolCallCount } = segment;
  const picture = transcript.findLast((entry) => entry.picture)?.picture;
  const url = resultLink(segment, lastResult);
  const link =
    url && !message.includes(url) ? `\n\n[Open in ${label.replace(/[[\]\\]/g, '')}](<${url}>)` : '';
  return {
    ok: true,
    ...PROVIDER_ACTION,
    provider: label,
    message: message + link,
    ...(url && { url }),
    ...outputOf({ ...lastResult, picture }),
    toolEvidence: transcript
      .filter((entry) => !isErrorEntry(entry))
      .map(({ tool, result }) => ({ tool, data: result })),
    nextActions: sanitizeNextActions(nextActions).slice(0, 2),
    ...(transcript.some(({ approval }) => approval) && {
      approvedCalls: {
        ...providerSequenceCheckpoint(segment),
        transcript: transcript.filter(({ approval }) => approval),
        plannerFeedback: null,
      },
    }),
    evidence: {
      provider: label,
      action: transcript.findLast(isProviderCall)?.tool ?? null,
      structured: lastResult.structuredContent !== null,
      verified: true,
    },
    ...(resultScope && {
      presentation: 'conversation',
      reason: 'provider_results_partial',
      needsUserInput: true,
      resultScope,
      providerSequence: {
        ...providerSequenceCheckpoint(segment),
        plannerFeedback: null,
        readBatchStartCount: toolCallCount,
      },
    }),
  };
}
