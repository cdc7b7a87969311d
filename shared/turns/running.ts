import type { AgentTurnResult } from './result.ts';

/** Pushed while a turn runs. `text` is the whole answer so far, never an increment. */
export interface AgentTurnProgressEvent {
  type: 'answer_delta';
  threadId: string;
  streamTurnId: string;
  text: string;
}

/** The answer text of a turn as GET /api/agent-turn-stream/:threadId tells it. */
export interface AgentTurnStream {
  streamTurnId: string;
  text: string;
  done: boolean;
  /** Milliseconds since the epoch. */
  updatedAt?: number;
  /** Once done. */
  status?: string;
}

/** A turn as GET /api/agent-executions/:threadId tells it, also after the page that began it is gone. */
export interface AgentExecutionSnapshot {
  threadId: string;
  turnId: string;
  surfaceId: string;
  state: 'running' | 'terminal';
  /** `working` while it runs, then the status of its result. */
  status: string;
  /** Moves with every real progress. */
  sequence: number;
  startedAt: string;
  updatedAt: string;
  /** Whether the finished turn stands in task history. */
  historyPersisted: boolean;
  result?: RecoveredTurnResult | null;
}

/** A result without its images and retry request; a very long one is reduced to its message and status. */
export type RecoveredTurnResult = Partial<AgentTurnResult>;
