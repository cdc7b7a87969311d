import type { SurfaceStore } from '../surface-state.ts';
import type { AgentDocumentFeature, SharedAgentReviewFeature } from './agent-document.ts';
import type { AgentPreferencesFeature } from './agent-preferences.ts';
import type {
  AgentBuilderPageFeature,
  AgentCatalogFeature,
  PersonalAgentsFeature,
} from './personal-agents.ts';
import type { SettingsAskFeature } from './settings-ask.ts';

/** Built-in and personal agents. */
export interface SkillsContract {
  features: {
    agents: SurfaceStore<AgentsControl>;
    agentBuilderPage: AgentBuilderPageFeature;
    agentCatalog: AgentCatalogFeature;
    agentDocument: AgentDocumentFeature;
    agentPreferences: AgentPreferencesFeature;
    personalAgents: PersonalAgentsFeature;
    settingsAsk: SettingsAskFeature;
    sharedAgentReview: SharedAgentReviewFeature;
  };
  surfaces: {
    agents: AgentsControl;
  };
}

/** `catalog` is the state of the catalog; `agent-run` hears of every launch. Each agent has a button. */
type AgentsControl =
  'agents-panel' | 'agent-catalog-retry' | 'agent-run' | `agent-${string}-run` | 'catalog' | 'create-agent';
