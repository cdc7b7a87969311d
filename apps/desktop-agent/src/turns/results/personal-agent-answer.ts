import { BRAND_NAME } from '#shared/brand-config.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { PersonalAgent } from '../../skills/agents-and-skills.ts';

/** Shows an answer as that of the user's own agent. */
export function asPersonalAgentAnswer(
  execution: TaskExecution,
  { id, source, revision, profile }: PersonalAgent,
): TaskExecution {
  const { name, description, boundaries } = profile;
  const isDraft = source === 'draft';
  return {
    ...execution,
    presentation: 'conversation',
    agentName: name,
    personalAgentId: isDraft ? null : id,
    personalAgentDraftId: isDraft ? id : null,
    personalAgentRevision: revision,
    agentBrief: {
      agentName: name,
      brief: {
        title: name,
        description,
        capabilities: [`All available ${BRAND_NAME} capabilities`],
        boundary: boundaries,
      },
    },
  };
}
