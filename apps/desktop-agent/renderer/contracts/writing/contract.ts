import type { PendingFeature } from '../pending.ts';

/** The writing assistant. */
export interface WritingContract {
  features: {
    composerWriting: PendingFeature;
    writingAgentTask: PendingFeature;
  };
}
