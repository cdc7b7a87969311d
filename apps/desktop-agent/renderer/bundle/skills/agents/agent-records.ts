// What the page makes of the runtime's records of personal agents.
import { withoutAbsent } from '#shared/checks.ts';
import type { PersonalAgentDraft, SavedAgent } from '#shared/skills/contract.ts';
import type { AgentBrief, TaskExecution } from '#shared/turns/execution.ts';
import type { PersonalAgentsPage } from '../../../contracts/skills/personal-agents.ts';
import type { TaskLaunchOptions, TaskResult } from '../../../contracts/tasks/task-turn.ts';

const BUILDER = 'Agent Builder';

export function currentAgentRevision({ revisions, currentRevision }: SavedAgent) {
  return revisions.find(({ revision }) => revision === currentRevision);
}

export function personalAgentName(agent: SavedAgent): string {
  return currentAgentRevision(agent)?.profile.name || 'Personal agent';
}

interface LaunchedAgent {
  readonly personalAgentId?: string;
  readonly personalAgentRevision?: number;
  readonly personalAgentDraftId?: string;
  readonly agentName?: string;
}

/** What a conversation needs to know to be one with this agent. */
export function personalAgentRunContext(launched: LaunchedAgent, description = ''): TaskLaunchOptions {
  const agentName = launched.agentName || 'Personal agent';
  const brief = { title: agentName, description: description || 'Personal agent', capabilities: [] };
  const identity = withoutAbsent({ ...launched });
  const opening = { presentation: 'conversation', initialMessageRole: 'assistant' } as const;
  return {
    ...identity,
    taskTitle: agentName,
    forceTaskChatOpen: true,
    agentBrief: { agentName, brief },
    pendingExecution: { ...opening, ...identity } as Partial<TaskExecution>,
  };
}

/** Begins a conversation with a saved agent: the agent greets, unless the person has said something already. */
export function startAgent(page: PersonalAgentsPage, agent: SavedAgent, prompt?: string): Promise<unknown> {
  const agentName = personalAgentName(agent);
  const identity = { personalAgentId: agent.id, personalAgentRevision: agent.currentRevision, agentName };
  const { description, starters = [] } = currentAgentRevision(agent)?.profile ?? {};
  const context = personalAgentRunContext(identity, description);
  if (prompt) return page.run(prompt, context);
  const greeting = description || `What can ${agentName} do for you?`;
  const pendingExecution = { ...context.pendingExecution, followUpSuggestions: [...starters] };
  return page.run(greeting, { ...context, pendingExecution, initialAssistantMessage: greeting });
}

function agentBuilderBrief(draft: PersonalAgentDraft) {
  return {
    agentName: BUILDER,
    brief: {
      title: draft.profile.name || 'New agent',
      description: 'Describe the specialist you want. The builder updates the draft while you chat.',
      capabilities: ['Agent authoring'],
      boundary:
        'Saving keeps the agent on this device and in your account. Publishing is always a separate review action.',
    },
    builder: { draft },
  } satisfies AgentBrief & { builder: object };
}

/** An answer of the Agent Builder in the form of a turn's result. */
export function builderTurnResult(
  draft: PersonalAgentDraft,
  status: 'completed' | 'needs_input',
  assistantMessage: string,
): TaskResult {
  return {
    ok: true,
    status,
    assistantMessage,
    execution: {
      ok: true,
      action: 'personal_agent_builder',
      presentation: 'conversation',
      agentName: BUILDER,
      personalAgentDraftId: draft.id,
      agentBrief: agentBuilderBrief(draft),
    },
  };
}
