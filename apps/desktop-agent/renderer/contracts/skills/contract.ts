import type { PendingFeature } from '../pending.ts';
import type { TaskResult } from '../tasks/task-turn.ts';
import type { AgentPreferencesFeature } from './agent-preferences.ts';

/** Built-in and personal agents. */
export interface SkillsContract {
  features: {
    agents: PendingFeature;
    agentBuilderPage: PendingFeature;
    agentCatalog: PendingFeature;
    agentComposer: PendingFeature;
    agentDocument: {
      /** Nothing for an address that is no agent's. */
      parseUrl(url: string): { readonly agentId: string; readonly taskId?: string } | null | undefined;
      open(url: string): Promise<boolean>;
      /** Starts the agent of a task's document, also once more. */
      activate(taskId: string, options?: { readonly retry?: boolean }): Promise<unknown> | undefined;
    };
    agentPreferences: AgentPreferencesFeature;
    personalAgents: {
      snapshot():
        | {
            readonly activeDraft?: {
              readonly id: string;
              readonly messages?: readonly { role?: string; text?: string }[];
            } | null;
          }
        | undefined;
      /** Has the draft changed as the message says. */
      turn(message: string, draftId: string, userMessageId: string | null): Promise<TaskResult>;
    };
    sharedAgentReview: { reviewSharedAgent(agentId: string): Promise<unknown> };
  };
  surfaces: {
    agents: string;
  };
}
