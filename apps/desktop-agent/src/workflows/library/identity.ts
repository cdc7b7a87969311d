// When two of the user's workflows are one, and what that one is.
import { textOf } from '#shared/checks.ts';
import type { WorkflowDefinition } from '#shared/workflows/definition.ts';
import { hasRecordedSteps } from '../recording/recording-format.ts';
import { normalizeDomain } from './definitions.ts';

/** The words of a text, without case and punctuation. */
export function normalizedWorkflowText(text: unknown): string {
  return textOf(text)
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
}

export function workflowIdentityKey({
  domain,
  originalQuery,
  command,
  name,
}: Partial<WorkflowDefinition>): string {
  return `${normalizeDomain(domain) || 'local'}:${normalizedWorkflowText(originalQuery || command || name)}`;
}

/** A recording outranks skill steps, and those a mere instruction. */
export function workflowImplementationRank(
  workflow: Pick<WorkflowDefinition, 'recording' | 'steps'>,
): number {
  if (hasRecordedSteps(workflow)) return 3;
  return workflow.steps?.length ? 2 : 1;
}

function workflowPreferenceScore(workflow: WorkflowDefinition): number {
  return (
    workflowImplementationRank(workflow) * 1_000_000 +
    (workflow.communitySubmission ? 100_000 : 0) +
    (workflow.pinned ? 10_000 : 0) +
    Math.min(runCountOf(workflow), 9_999)
  );
}

export const runCountOf = ({ runCount }: WorkflowDefinition) => Number(runCount) || 0;

/** The preferred one of a group that is not empty, with the history of them all. */
export function mergeEquivalentWorkflows(group: readonly WorkflowDefinition[]): WorkflowDefinition {
  const preferred = group.reduce((best, next) =>
    workflowPreferenceScore(next) > workflowPreferenceScore(best) ? next : best,
  );
  const all = <Name extends keyof WorkflowDefinition>(name: Name) =>
    [preferred, ...group].map((workflow) => workflow[name]).filter((value) => Boolean(value));
  return {
    ...preferred,
    createdAt: all('createdAt').sort()[0],
    updatedAt: all('updatedAt').sort().at(-1),
    runCount: group.reduce((sum, workflow) => sum + runCountOf(workflow), 0),
    lastRunAt: all('lastRunAt').sort().at(-1) ?? null,
    pinned: group.some(({ pinned }) => pinned),
    communitySubmission: all('communitySubmission')[0],
    contextUrl: all('contextUrl')[0] ?? null,
  };
}

/** One workflow for each identity, where its first member stood. */
export function dedupeUserWorkflows(workflows: readonly WorkflowDefinition[]): WorkflowDefinition[] {
  const merged = new Map<string, WorkflowDefinition>();
  for (const workflow of workflows) {
    const key = workflowIdentityKey(workflow);
    const earlier = merged.get(key);
    merged.set(key, earlier ? mergeEquivalentWorkflows([earlier, workflow]) : workflow);
  }
  return [...merged.values()];
}
