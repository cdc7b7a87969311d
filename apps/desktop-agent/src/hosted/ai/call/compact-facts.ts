import type { AIOperation } from '#shared/ai/operations.ts';
import { isRecord, type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import { validatePreparedAttachments } from '#shared/policy/chat-attachment-policy.ts';
import { compactBrowserEvidence } from '#shared/policy/context/compact-browser-evidence.ts';
import { compactTextHistory, compactWorkspaceHistory } from '#shared/policy/context/compact-history.ts';
import {
  compactOperationContext,
  type FeatureContextLimits,
} from '#shared/policy/context/compact-operation.ts';
import { limitProviderPlannerTools } from '#shared/policy/evidence/planner-tools.ts';
import { applyResumeRequestPolicy, isResumeRequest } from '#shared/policy/resume-request.ts';
import { type ProductPolicy, policyUnavailable } from '../../policy/product-policy.ts';
import { requireAIContextPolicy, requireFeatureContext } from '../context-budgets.ts';

/**
 * Holds what leaves the device to the budgets of the product policy. A budget that the facts need and the policy
 * lacks stops the operation. The caller's facts stay as they are.
 */
export function compactFacts(operation: AIOperation, facts: unknown, policy: ProductPolicy): unknown {
  if (!isRecord(facts)) return facts ?? {};
  const limitsFor: FeatureContextLimits = (kind) => requireFeatureContext(policy, kind);
  const general = compactOperationContext(facts, limitsFor);
  const compact = OWN_RULES[operation]?.(general, limitsFor, policy) ?? general;
  checkAttachments(compact.attachments, policy);
  if (!isResumeRequest(compact)) return compact;
  return applyResumeRequestPolicy(compact, policy.requireFeatureProductPolicy('resumeProcessing'));
}

type Rule = (facts: JsonRecord, limitsFor: FeatureContextLimits, policy: ProductPolicy) => JsonRecord;

const OWN_RULES: Readonly<Partial<Record<AIOperation, Rule>>> = {
  selectProviderToolWithAI: compactProviderFacts,
  selectProviderToolStepWithAI: compactProviderFacts,
  imageOptions: compactPictureFacts,
  generateImageWithAI: compactPictureFacts,
  planWorkspaceToolStepWithAI(facts, limitsFor) {
    if (!Array.isArray(facts.transcript)) return facts;
    return { ...facts, transcript: compactWorkspaceHistory(facts.transcript, limitsFor('workspace')) };
  },
  computerTurn(facts, limitsFor) {
    const input = membersOf(facts.input);
    const evidence = membersOf(input.context);
    if (!Array.isArray(evidence.interactiveElements)) return facts;
    const context = compactBrowserEvidence(evidence, limitsFor('browserEvidence'));
    return { ...facts, input: { ...input, context } };
  },
};

function compactProviderFacts(
  facts: JsonRecord,
  limitsFor: FeatureContextLimits,
  policy: ProductPolicy,
): JsonRecord {
  const { toolsPerConnection } = requireAIContextPolicy(policy).planner;
  const limits = limitsFor('provider');
  const context = membersOf(facts.context);
  return {
    ...facts,
    tools: limitProviderPlannerTools(facts.tools, toolsPerConnection),
    ...(Array.isArray(context.conversationMessages) && {
      context: { ...context, conversationMessages: compactTextHistory(context.conversationMessages, limits) },
    }),
  };
}

function compactPictureFacts(facts: JsonRecord, limitsFor: FeatureContextLimits): JsonRecord {
  const { document } = facts;
  if (!isRecord(document)) return facts;
  const text = textOf(document.text).slice(0, limitsFor('imageDocument').textChars);
  return { ...facts, document: { ...document, text } };
}

function checkAttachments(attachments: unknown, policy: ProductPolicy): void {
  if (!Array.isArray(attachments) || !attachments.length) return;
  const limits = policy.getDesktopProductPolicy()?.chatAttachments;
  if (!limits) throw policyUnavailable('Refresh attachment settings before attaching files.');
  validatePreparedAttachments(attachments, limits);
}
