import { listOf, membersOf } from '../../checks.ts';

/** The local tool that pages through results which were sent as references. */
export const PROVIDER_EVIDENCE_TOOL = 'orvan_read_provider_evidence';

/** The first tools of a provider for the planner to choose from; the evidence reader always comes along. */
export function limitProviderPlannerTools(tools: unknown, limit: number): unknown[] {
  const all = listOf(tools);
  const isReader = (tool: unknown) => membersOf(tool).name === PROVIDER_EVIDENCE_TOOL;
  return [...all.filter((tool) => !isReader(tool)).slice(0, limit), ...all.filter(isReader).slice(0, 1)];
}
