/*
 * Cuts the known context members of an operation's facts one after another and passes the rest on
 * untouched. Work is done on a shallow copy, so the caller's facts stay as they were. Page
 * evidence can pass two steps, first as a snapshot and then, if it has sections, as a page asked
 * about.
 */
import { isRecord, type JsonRecord } from '../../checks.ts';
import { compactBrowserTaskContext, compactConversationContext } from './compact-history.ts';
import { compactAskPageEvidence, compactPageSnapshot } from './compact-page.ts';
import type { FeatureContextBudget, FeatureContextKind } from './feature-context.ts';

/** Gives the budget of a kind, or throws when the policy has none. */
export type FeatureContextLimits = <Kind extends FeatureContextKind>(
  kind: Kind,
) => FeatureContextBudget<Kind>;

/** Holds the facts of any AI operation to the budgets. A budget is asked for only when the facts need it. */
export function compactOperationContext(facts: JsonRecord, limitsFor: FeatureContextLimits): JsonRecord {
  const compact = { ...facts };

  for (const name of ['evidenceCache', 'pageEvidence']) {
    const evidence = compact[name];
    if (isRecord(evidence) && (isSomeText(evidence.visibleText) || isSomeText(evidence.pageContent))) {
      compact[name] = compactPageSnapshot(evidence, limitsFor('pageSnapshot'));
    }
  }
  if (Array.isArray(compact.conversationMessages)) {
    compact.conversationMessages = compactConversationContext(
      compact.conversationMessages,
      limitsFor('conversation'),
    );
  }
  // Must be read after the loop above, so that the second cut starts from the snapshot's result
  // and keeps its partial marks.
  const { pageEvidence, taskContext, context } = compact;
  if (isRecord(pageEvidence) && Array.isArray(pageEvidence.sections)) {
    compact.pageEvidence = compactAskPageEvidence(pageEvidence, limitsFor('askPage'));
  }
  if (hasConversation(taskContext)) {
    compact.taskContext = compactBrowserTaskContext(taskContext, limitsFor('browserTask'));
  }
  if (isRecord(context) && hasConversation(context.taskContext)) {
    const nested = compactBrowserTaskContext(context.taskContext, limitsFor('browserTask'));
    // Builds a new `context`, since the copy at the top still shares nested objects with the
    // caller.
    compact.context = { ...context, taskContext: nested };
  }
  return compact;
}

function isSomeText(value: unknown): boolean {
  return typeof value === 'string' && value !== '';
}

/**
 * An empty array counts as a conversation here and asks for the budget; a missing one or `null`
 * does not.
 */
function hasConversation(value: unknown): value is JsonRecord {
  return isRecord(value) && Boolean(value.conversation);
}
