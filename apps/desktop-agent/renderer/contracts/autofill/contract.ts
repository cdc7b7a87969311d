import type { GuidingAgentTask } from '../skills/settings-agents.ts';

/** Personal details for forms. */
export interface AutofillContract {
  features: {
    formAssistanceTask: GuidingAgentTask;
  };
}
