import { BRAND_NAME } from '#shared/brand-config.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { PersonalAgent } from '../../skills/contract.ts';

/** Shows an answer as that of the agent it comes from. An automation speaks in nobody's name. */
export function asPersonalAgentAnswer(
  execution: TaskExecution,
  { id, source, revision, profile, capabilities }: PersonalAgent,
): TaskExecution {
  if (source === 'automation') return { ...execution, launchedId: id };
  const { name, description, boundaries } = profile;
  const isDraft = source === 'draft';
  return {
    ...execution,
    presentation: 'conversation',
    agentName: name,
    ...(source === 'catalog'
      ? { agentId: id, launchedId: id }
      : {
          personalAgentId: isDraft ? null : id,
          personalAgentDraftId: isDraft ? id : null,
          personalAgentRevision: revision,
        }),
    agentBrief: {
      agentName: name,
      brief: {
        title: name,
        description,
        capabilities: capabilities ?? [`All available ${BRAND_NAME} capabilities`],
        ...(boundaries && { boundary: boundaries }),
      },
    },
  };
}
