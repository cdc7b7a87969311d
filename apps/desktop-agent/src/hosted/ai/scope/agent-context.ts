import { AsyncLocalStorage } from 'node:async_hooks';

/** The agent and the automation on whose account an AI operation runs. */
export interface AgentIdentity {
  readonly agentId?: string;
  readonly automationId?: string;
}

/** How the user's own agent wants its work done. */
export interface PersonalAgentProfile {
  readonly name: string;
  readonly description: string;
  readonly instructions: string;
  readonly boundaries: string;
}

const identities = new AsyncLocalStorage<AgentIdentity>();
const profiles = new AsyncLocalStorage<PersonalAgentProfile | undefined>();

/** Runs work for an agent. With `inherit` one that already works stays the one that answers for it. */
export function withAgentAIContext<Result>(
  agentId: string | null | undefined,
  work: () => Result,
  { inherit = false, automationId }: { inherit?: boolean; automationId?: string | null } = {},
): Result {
  const outer = inherit ? identities.getStore() : undefined;
  return identities.run(
    outer ?? { ...(agentId && { agentId }), ...(automationId && { automationId }) },
    work,
  );
}

export function currentAgentIdentity(): AgentIdentity {
  return identities.getStore() ?? {};
}

export function withPersonalAgentAIContext<Result>(
  profile: PersonalAgentProfile | null | undefined,
  work: () => Result,
): Result {
  return profiles.run(profile ? onlyProfile(profile) : undefined, work);
}

export function currentPersonalAgentProfile(): PersonalAgentProfile | undefined {
  return profiles.getStore();
}

/** What the service may see of an agent. The stored one has more to it. */
function onlyProfile({ name, description, instructions, boundaries }: PersonalAgentProfile) {
  return { name, description, instructions, boundaries };
}
