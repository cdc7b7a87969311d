import { isRecord, listOf, membersOf, type Unread, type UnreadMembers } from '#shared/checks.ts';
import { type ProjectedEvidence, projectProviderEvidence } from '#shared/policy/evidence/project-evidence.ts';
import type { ProviderEvidencePolicy } from '#shared/policy/evidence/provider-evidence-policy.ts';
import type { PlannedTask } from '#shared/turns/plan.ts';
import type { ProviderSequenceCheckpoint } from '../../providers/contract.ts';
import { type ProductPolicy, policyUnavailable } from '../policy/product-policy.ts';

type PolicyReader = Pick<ProductPolicy, 'getDesktopProductPolicy'>;

export interface ProviderEvidenceOptions {
  /** Tools that discover accounts, sites or schemas before records can be read. */
  readonly prerequisiteTools?: readonly string[];
  readonly maximumBytes?: number;
}

/** What an answer from a connected app is judged by, besides the answer. */
export interface ProviderResults {
  readonly goal: unknown;
  readonly localNow: string;
  readonly aboutApp?: unknown;
  readonly transcript: unknown;
  readonly resultScope?: unknown;
  readonly sourceDocument?: object;
  readonly reviewedProviderContract?: unknown;
}

export const PROVIDER_EVIDENCE_BYTES = 64_000;

export function requireProviderEvidencePolicy({
  getDesktopProductPolicy,
}: PolicyReader): ProviderEvidencePolicy {
  const policy = getDesktopProductPolicy()?.providerEvidence;
  if (!policy) throw policyUnavailable('Refresh provider evidence policy before continuing.');
  return policy;
}

/** The tool calls of a provider task as the AI may see them: whole where they fit, else described. */
export function providerEvidenceContext(
  policy: PolicyReader,
  transcript: unknown,
  options: ProviderEvidenceOptions = {},
): ProjectedEvidence[] {
  const limits = requireProviderEvidencePolicy(policy);
  return projectProviderEvidence(transcript, limits, { maximumBytes: PROVIDER_EVIDENCE_BYTES, ...options });
}

/** A pending task as the planner of a conversation needs it: that there were provider calls, not what they gave. */
export function providerConversationTask(task: unknown): unknown {
  if (!isRecord(task)) return task;
  const { pendingStep, providerSequence, alsoWaiting }: UnreadMembers<PlannedTask> = task;
  return {
    ...task,
    ...(isRecord(pendingStep) && {
      pendingStep: { ...pendingStep, task: providerConversationTask(membersOf(pendingStep).task) },
    }),
    ...(Array.isArray(alsoWaiting) && { alsoWaiting: alsoWaiting.map(providerConversationTask) }),
    ...(Boolean(providerSequence) && { providerSequence: countCalls(providerSequence) }),
  };
}

function countCalls(sequence: unknown): object {
  const { toolCallCount, transcript } = membersOf(sequence as Unread<ProviderSequenceCheckpoint>);
  return { toolCallCount, retainedResultCount: listOf(transcript).length };
}
