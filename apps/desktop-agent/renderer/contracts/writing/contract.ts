import type { PendingFeature } from '../pending.ts';
import type { GuidingAgentTask } from '../skills/settings-agents.ts';

/** The writing assistant. */
export interface WritingContract {
  features: {
    composerWriting: PendingFeature;
    writingAgentTask: GuidingAgentTask;
  };
}
