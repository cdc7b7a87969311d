import type { KnownWorkflowId } from '#shared/catalog/known-ids.ts';
import { isRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { AgentBriefDetails } from '../../../contracts/tasks/task-turn.ts';

/** Agents that work on the product's own automations. */
const WORKFLOW_AGENTS: Readonly<Record<string, string>> = Object.freeze({
  'default.repurpose-blog-for-social': 'Social Content Agent',
  'default.engineering-performance-report': 'Jira Engineering Insights',
  'default.employee-onboarding': 'HR Onboarding & Offboarding',
  'default.employee-offboarding': 'HR Onboarding & Offboarding',
} satisfies { readonly [Id in KnownWorkflowId]: string });

/** Whom an answer speaks for. */
export function agentNameForExecution(execution: unknown): string {
  const { agentName, workflowId, run } = membersOf(execution);
  const workflow = trimmed(workflowId) || trimmed(membersOf(run).workflowId);
  return (
    trimmed(agentName) ||
    (Object.hasOwn(WORKFLOW_AGENTS, workflow) && WORKFLOW_AGENTS[workflow]) ||
    'Orvanta Agent'
  );
}

export function agentBriefForWorkflow(workflow: unknown, catalog: unknown): AgentBriefDetails | null {
  const { agentId, name, description, agentName, id } = membersOf(workflow);
  if (!trimmed(agentId)) return null;
  const agent = listOf(membersOf(catalog).agents)
    .filter(isRecord)
    .find((known) => known.id === trimmed(agentId));
  if (agent) {
    return {
      agentName: textOf(agent.name),
      brief: {
        title: textOf(name || agent.name),
        description: textOf(agent.description),
        capabilities: textsOf(agent.facts),
      },
    };
  }
  return {
    agentName: textOf(agentName) || agentNameForExecution({ workflowId: id }),
    brief: {
      title: textOf(name) || 'Focused agent',
      description: textOf(description) || 'A focused outcome using the details you provide.',
      capabilities: [],
    },
  };
}

export function agentBriefForCatalogAgent(agent: unknown): AgentBriefDetails | null {
  const { name, description, facts } = membersOf(agent);
  const agentName = trimmed(name);
  if (!agentName) return null;
  const brief = { title: agentName, description: trimmed(description), capabilities: textsOf(facts) };
  return { agentName, status: 'Needs your input', brief };
}

function trimmed(value: unknown): string {
  return textOf(value).trim();
}

function textsOf(value: unknown): string[] {
  return listOf(value).map(textOf).filter(Boolean);
}
