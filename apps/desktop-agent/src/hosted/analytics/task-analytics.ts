import type { AgentTurnResult } from '#shared/turns/result.ts';

/** What a task was about, in the words of the closed vocabulary. */
export interface TaskTarget {
  readonly targetApplication: string;
  readonly targetDomain: string;
  readonly targetType: string;
}

/** Something that happened to a task. */
export interface TaskEvent extends Partial<TaskTarget> {
  /** The same event told again has the same. */
  readonly insertId: string;
  readonly traceId: string;
  readonly turnKind: string;
  readonly action?: string;
  readonly capability: string;
  readonly entrySurface: string;
}

/** The end of a task. */
export interface TaskEndEvent extends TaskEvent {
  readonly completedAt: string;
  readonly durationMs?: number;
  readonly executionSource?: string;
  readonly verificationPresent: boolean;
}

export interface TaskOutcomeEvent extends TaskEndEvent {
  readonly approvalRequired: boolean;
  readonly outcome: string;
  readonly reasonCategory: string;
}

/** Tells the hosted service how tasks go, in a small closed vocabulary and never in the user's words. */
export interface TaskAnalytics {
  analyticsEntrySurface(surface: unknown): string;
  analyticsCapability(action: unknown): string;
  analyticsTaskOutcome(result: AgentTurnResult): string;
  analyticsReasonCategory(result: AgentTurnResult): string;
  analyticsTaskTarget(task: {
    readonly activeBrowserUrl?: string | null;
    readonly result?: AgentTurnResult;
  }): Partial<TaskTarget>;
  trackAgentTaskStarted(event: TaskEvent): Promise<unknown>;
  trackAgentTaskFinished(event: TaskOutcomeEvent): Promise<unknown>;
  trackAgentTaskCompleted(event: TaskEndEvent): Promise<unknown>;
  trackChatStarted(event: TaskEvent): Promise<unknown>;
}
