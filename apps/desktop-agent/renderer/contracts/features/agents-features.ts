/*
 * Maps the names of the agent features to their interfaces and adds no run-time code;
 * `agentPreferences` and `jobSearchChat` have interfaces of their own, while the other seven share
 * `PendingFeature`.
 */
import type { AgentPreferencesFeature } from './agent-preferences.ts';
import type { JobSearchChatFeature } from './job-search-chat.ts';
import type { PendingFeature } from './pending-feature.ts';

/** Built-in and personal agents. */
export interface AgentsFeatures {
  agents: PendingFeature;
  agentBuilderPage: PendingFeature;
  agentCatalog: PendingFeature;
  agentComposer: PendingFeature;
  agentDocument: PendingFeature;
  agentPreferences: AgentPreferencesFeature;
  personalAgents: PendingFeature;
  sharedAgentReview: PendingFeature;
  jobSearchChat: JobSearchChatFeature;
}
