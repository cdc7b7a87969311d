// What the planner is told before each step, and what it answers.
import type { AIReply } from '#shared/ai/replies/replies.ts';
import type { JsonRecord } from '#shared/checks.ts';
import { toolsForRequest } from '#shared/providers/tools-for-request.ts';
import { requireAIContextPolicy, requireFeatureContext } from '../../../hosted/ai/context-budgets.ts';
import type { ProductPolicy } from '../../../hosted/policy/product-policy.ts';
import type { PlannerFeedback, ProviderTurnContext } from '../types.ts';
import { providerPlannerTools } from './discovery-bindings.ts';
import { providerEvidenceTool } from './evidence-reader.ts';
import type { Segment } from './segment.ts';
import type { Standing } from './standing.ts';

export type PlannerStep = AIReply<'selectProviderToolStepWithAI'>;

export function stepFacts(segment: Segment, standing: Standing) {
  const { tools, task, transcript } = segment;
  const { connection, planned } = task;
  const { inventory, pendingDiscovery, completionAllowed } = standing;
  const source = planned.task?.source ?? null;
  const choices = [...standing.inputChoices].map(
    ([field, list]) => [field, list.map(({ value }) => value)] as const,
  );
  const choiceValues = new Set([...inventory.values, ...choices.flatMap(([, values]) => values)]);
  return {
    request: task.message,
    goal: planned.goal ?? null,
    provider: segment.label,
    tools: offeredTools(segment, standing),
    transcript,
    context: {
      readBatch: segment.isRead ? standing.readBatch : null,
      resultScope: standing.resultScope,
      resourceDiscovery: { complete: inventory.complete, requiredTool: pendingDiscovery?.name ?? null },
      source,
      mediaUpload: tools.publishing().providerMediaContext(connection, source),
      contentPublishing: segment.policy.reviewed.contentPublishing ?? null,
      publication: tools.publishing().providerPublicationContext(connection, transcript),
      verifiedInputChoices: Object.fromEntries(choices),
      verifiedChoiceValues: [...choiceValues].slice(0, 100),
      inputChoicesRendered: true,
      verifiedProviderInputs: standing.verifiedInputs,
      permittedUserInputFields: providerUserInputFields(segment),
      plannerFeedback: segment.plannerFeedback,
      completionAllowed,
      prerequisiteTools: segment.prerequisiteTools,
      ...(!completionAllowed && { completionFeedback: completionFeedback(segment) }),
      ...providerPlannerContext(tools.productPolicy, task),
    },
  };
}

function offeredTools(segment: Segment, standing: Standing): object[] {
  const { tools, task, policy, isRead, prerequisiteTools } = segment;
  const { isBatchFull, pendingDiscovery, verifiedInputs, mayReadEvidence } = standing;
  const possibleReads = policy.possibleReads(task.tools);
  const usable = isRead
    ? task.tools.filter((tool) => policy.providerHasReadOperations(tool) || possibleReads.includes(tool))
    : task.tools;
  const offered = isBatchFull ? [] : pendingDiscovery ? [pendingDiscovery] : usable;
  const { toolsPerConnection } = requireAIContextPolicy(tools.productPolicy).planner;
  const { goal, task: planned } = task.planned;
  const about = [task.message, task.userRequest, goal?.outcome, planned?.description, ...prerequisiteTools];
  const likeliest = toolsForRequest(offered, about.join(' '), toolsPerConnection);
  return [
    ...providerPlannerTools(likeliest, verifiedInputs),
    ...(mayReadEvidence ? [providerEvidenceTool] : []),
  ];
}

/** Why the last claim to be done was not accepted. */
export function completionFeedback({ rejection }: Segment): PlannerFeedback {
  if (!rejection) return { kind: 'no_result' };
  const { correctionCount: _, ...told } = rejection;
  return { kind: 'unverified_completion', ...told };
}

/** The only values that the planner may ask the user for: those that the conversation's planner found missing. */
export function providerUserInputFields({ task }: Segment): string[] {
  const fields = (task.planned.task?.providerUserInputFields ?? []).map((field) =>
    field.trim().slice(0, 160),
  );
  return [...new Set(fields.filter(Boolean))].slice(0, 20);
}

/** The conversation around a request, as far as the policy lets it go to the AI. */
export function providerPlannerContext(policy: ProductPolicy, context: ProviderTurnContext): JsonRecord {
  const { messages, textChars } = requireFeatureContext(policy, 'provider');
  const { userRequest = '', activeUrl = null, completedOperations = [], proposedCall } = context;
  const conversationMessages = (context.conversationMessages ?? [])
    .slice(-messages)
    .map(({ role, text }) => ({ role, text: text.trim().slice(0, textChars) }))
    .filter(({ text }) => text);
  return {
    userRequest: userRequest.slice(0, textChars),
    activeUrl,
    ...(completedOperations.length > 0 && { completedOperations }),
    ...(proposedCall && { proposedCall }),
    ...(conversationMessages.length > 0 && { conversationMessages }),
  };
}
