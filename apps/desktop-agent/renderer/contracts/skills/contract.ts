import type { PendingFeature } from '../pending.ts';
import type { AgentPreferencesFeature } from './agent-preferences.ts';

/** Built-in and personal agents. */
export interface SkillsContract {
  features: {
    agents: PendingFeature;
    agentBuilderPage: PendingFeature;
    agentCatalog: PendingFeature;
    agentComposer: PendingFeature;
    agentDocument: PendingFeature;
    agentPreferences: AgentPreferencesFeature;
    personalAgents: PendingFeature;
    sharedAgentReview: PendingFeature;
  };
  surfaces: {
    agents: string;
  };
}
