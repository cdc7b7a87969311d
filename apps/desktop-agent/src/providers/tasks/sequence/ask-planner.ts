// What the planner is told before each step, and what it answers.

import type { ProviderStepContext } from '#shared/ai/facts/provider-step.ts';
import type { AIReply } from '#shared/ai/replies/replies.ts';
import type { JsonRecord } from '#shared/checks.ts';
import { localTime } from '#shared/local-time.ts';
import type { ProviderToolDescriptor } from '#shared/providers/tools.ts';
import { toolsForRequest } from '#shared/providers/tools-for-request.ts';
import { latestMessages } from '#shared/turns/latest-messages.ts';
import { requireAIContextPolicy, requireFeatureContext } from '../../../hosted/ai/context-budgets.ts';
import type { ProductPolicy } from '../../../hosted/policy/product-policy.ts';
import type { PlannerFeedback, ProviderTask, ProviderTurnContext } from '../types.ts';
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
      // A step of a longer task is planned without a relationship, and brings along what it has shown.
      takesPlace: planned.relationship === 'continue_pending' || Boolean(planned.task?.proposedCall),
      verifiedProviderInputs: standing.verifiedInputs,
      permittedUserInputFields: providerUserInputFields(segment),
      plannerFeedback: segment.plannerFeedback,
      completionAllowed,
      prerequisiteTools: segment.prerequisiteTools,
      ...(!completionAllowed && { completionFeedback: completionFeedback(segment) }),
      ...providerPlannerContext(tools.productPolicy, task),
    } satisfies ProviderStepContext & JsonRecord,
  };
}

function offeredTools(segment: Segment, standing: Standing): object[] {
  return [
    ...providerPlannerTools(shownTools(segment, standing), standing.verifiedInputs),
    ...(standing.mayReadEvidence ? [providerEvidenceTool] : []),
  ];
}

function usableTools(
  { task, policy, isRead }: Segment,
  standing: Standing,
): readonly ProviderToolDescriptor[] {
  if (standing.isBatchFull) return [];
  if (standing.pendingDiscovery) return [standing.pendingDiscovery];
  if (!isRead) return task.tools;
  const possibleReads = policy.possibleReads(task.tools);
  return task.tools.filter((tool) => policy.providerHasReadOperations(tool) || possibleReads.includes(tool));
}

/**
 * The tools that the planner is shown. Of an app with more than can be sent, those whose words the request shares. A
 * request in other words, or in another language, finds its tool among the next ones, once the planner has given up on
 * these.
 */
export function shownTools(segment: Segment, standing: Standing): readonly ProviderToolDescriptor[] {
  const { tools, task, transcript, prerequisiteTools, givenUpOn } = segment;
  const usable = usableTools(segment, standing);
  const { toolsPerConnection } = requireAIContextPolicy(tools.productPolicy).planner;
  const { goal, task: planned } = task.planned;
  const inUse = [...prerequisiteTools, ...transcript.map(({ tool }) => tool), task.proposedCall?.tool];
  const about = [task.message, task.userRequest, goal?.outcome, planned?.description, ...inUse];
  const likeliest = (some: readonly ProviderToolDescriptor[], most: number) =>
    toolsForRequest(some, about.join(' '), most);
  const next = likeliest(
    usable.filter(({ name }) => !givenUpOn.has(name)),
    toolsPerConnection,
  );
  const others = usable.filter((tool) => !next.includes(tool));
  return [...next, ...likeliest(others, toolsPerConnection - next.length)];
}

/** Puts those that the planner was shown behind the others. False when there are no others. */
export function showOtherTools(segment: Segment, standing: Standing): boolean {
  for (const { name } of shownTools(segment, standing)) segment.givenUpOn.add(name);
  return usableTools(segment, standing).some(({ name }) => !segment.givenUpOn.has(name));
}

/** Why the last claim to be done was not accepted. */
export function completionFeedback({ rejection }: Segment): PlannerFeedback {
  if (!rejection) return { kind: 'no_result' };
  const { correctionCount: _, ...told } = rejection;
  return { kind: 'unverified_completion', ...told };
}

/** The values that the planner may ask the user for: only those that the conversation's planner found missing. */
export function providerUserInputFields({ task }: Segment): string[] {
  const fields = (task.planned.task?.providerUserInputFields ?? []).map((field) =>
    field.trim().slice(0, 160),
  );
  return [...new Set(fields.filter(Boolean))].slice(0, 20);
}

/** The conversation around a request. Its long messages are cut only as they leave: an answer may quote them whole. */
export function providerPlannerContext(
  policy: ProductPolicy,
  context: ProviderTurnContext & Pick<ProviderTask, 'aboutApp'>,
): Pick<ProviderStepContext, 'userRequest'> & JsonRecord {
  const { messages } = requireFeatureContext(policy, 'provider');
  const { userRequest = '', activeUrl = null, completedOperations = [], proposedCall, aboutApp } = context;
  const conversationMessages = latestMessages(context.conversationMessages ?? [], messages);
  return {
    userRequest,
    activeUrl,
    // Apps want the date that "tomorrow" means.
    localNow: localTime(),
    ...(aboutApp && { aboutApp }),
    ...(completedOperations.length > 0 && { completedOperations }),
    ...(proposedCall && { proposedCall }),
    ...(conversationMessages.length > 0 && { conversationMessages }),
  };
}
