import { normalizeEvidenceVerification } from '#shared/ai/evidence/verification.ts';
import type { ProviderStepContext } from '#shared/ai/facts/provider-step.ts';
import type { AIOperationFacts } from '#shared/ai/operations.ts';
import type { AIReply } from '#shared/ai/replies/replies.ts';
import { isRecord, listOf, membersOf, type Unread, type UnreadMembers } from '#shared/checks.ts';
import type { ProductPolicy } from '../../policy/product-policy.ts';
import {
  type ProviderEvidenceOptions,
  type ProviderResults,
  providerEvidenceContext,
} from '../provider-evidence.ts';
import type { AskOperation } from './ask-operation.ts';

/**
 * The facts for checking an answer. `providerEvidence` tells how the tool calls in the evidence are to be cut, where
 * there are any.
 */
export type EvidenceFacts = Omit<AIOperationFacts<'verifyTaskEvidenceWithAI'>, 'providerEvidence'> & {
  readonly providerEvidence?: ProviderEvidenceOptions | null;
};

/** Operations that judge or continue a task by what its tools gave. */
export interface EvidenceOperations {
  /** The verdict in `data` is a yes only when every single requirement was met. */
  verifyTaskEvidenceWithAI(facts: EvidenceFacts): Promise<AIReply<'verifyTaskEvidenceWithAI'>>;
  selectProviderToolStepWithAI(
    facts: AIOperationFacts<'selectProviderToolStepWithAI'>,
  ): Promise<AIReply<'selectProviderToolStepWithAI'>>;
}

export function createEvidenceOperations(ask: AskOperation, policy: ProductPolicy): EvidenceOperations {
  return {
    async verifyTaskEvidenceWithAI({ evidenceCache, providerEvidence, ...facts }) {
      const evidence = facts.taskEvidence ? undefined : cutEvidence(evidenceCache, providerEvidence);
      const result = await ask('verifyTaskEvidenceWithAI', {
        ...facts,
        evidenceCache: evidence,
        providerEvidence: Boolean(providerEvidence),
      });
      return result.ok ? { ...result, data: normalizeEvidenceVerification(result.data) } : result;
    },

    async selectProviderToolStepWithAI({ context = {}, transcript = [], ...facts }) {
      const prerequisiteTools = listOf(
        membersOf(context as object as Unread<ProviderStepContext>).prerequisiteTools,
      ).map(String);
      return ask('selectProviderToolStepWithAI', {
        ...facts,
        context,
        transcript: providerEvidenceContext(policy, transcript, { prerequisiteTools }),
      });
    },
  };

  function cutEvidence(
    evidenceCache: EvidenceFacts['evidenceCache'],
    options: EvidenceFacts['providerEvidence'],
  ): EvidenceFacts['evidenceCache'] {
    const { extractedData } = evidenceCache ?? {};
    if (!options || !isRecord(extractedData)) return evidenceCache;
    const given: UnreadMembers<ProviderResults> = extractedData;
    const transcript = providerEvidenceContext(policy, given.transcript, options);
    return { ...evidenceCache, extractedData: { ...given, transcript } };
  }
}
