import type { AgentProfile } from './personal-agents.ts';

/** An agent of the person's own, as the hosted service is sent it. */
export interface SentAgent {
  readonly localAgentId: string;
  readonly revision: number;
  /** Of the profile as JSON. */
  readonly checksum: string;
  readonly profile: AgentProfile;
  /** Only an agent that is handed in for the community has it. */
  readonly publishConsent?: true;
  readonly capabilityPolicy?: 'all';
}

/** A request for which the service may know the steps. */
export interface SentPlanRequest {
  readonly schemaVersion: number;
  readonly query: unknown;
  readonly domain: string;
  readonly activeUrl: string;
  readonly context: unknown;
  readonly constraints: object;
  readonly runtimeVersion: string;
  readonly supportedActions: readonly string[];
  readonly capabilities: readonly string[];
}

/** What is wanted of the skill catalogue. */
export interface SentSkillSearch {
  readonly schemaVersion: number;
  readonly action?: string | undefined;
  readonly provider?: string | undefined;
  readonly kind?: string | undefined;
  readonly runtimeVersion: string;
}
