import type { JsonRecord } from '#shared/checks.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';

/** Tells the hosted service how tasks go, in a small closed vocabulary and never in the user's words. */
export interface TaskAnalytics {
  analyticsEntrySurface(surface: unknown): string;
  analyticsCapability(action: unknown): string;
  analyticsTaskOutcome(result: AgentTurnResult): string;
  analyticsReasonCategory(result: AgentTurnResult): string;
  analyticsTaskTarget(task: {
    readonly activeBrowserUrl?: string | null;
    readonly result?: AgentTurnResult;
  }): JsonRecord;
  trackAgentTaskStarted(event: JsonRecord): Promise<unknown>;
  trackAgentTaskFinished(event: JsonRecord): Promise<unknown>;
  trackAgentTaskCompleted(event: JsonRecord): Promise<unknown>;
  trackChatStarted(event: JsonRecord): Promise<unknown>;
}

const unknown = () => 'unknown';
const untold = async () => {};

/** For as long as nothing is told. */
export const noTaskAnalytics: TaskAnalytics = Object.freeze({
  analyticsEntrySurface: unknown,
  analyticsCapability: unknown,
  analyticsTaskOutcome: unknown,
  analyticsReasonCategory: unknown,
  analyticsTaskTarget: () => ({}),
  trackAgentTaskStarted: untold,
  trackAgentTaskFinished: untold,
  trackAgentTaskCompleted: untold,
  trackChatStarted: untold,
} satisfies TaskAnalytics);
