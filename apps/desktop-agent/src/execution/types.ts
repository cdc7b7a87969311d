import type { Schedule } from '#common/schedule.ts';
import type { ProposalSubject } from '#shared/turns/proposal.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';

/** A text names the phase; a record also asks for a deadline of its own. */
export type ExecutionStage = string | { stage: string; timeoutMs?: number };

/** Part of an execution's identity. Equal parts under an equal parent give an equal identity. */
export type ExecutionIdentity = string | number | readonly (string | number)[];

/** What every call made on behalf of one piece of agent work can see of it. */
export interface ExecutionScope {
  readonly id: string;
  /** The profile folder the work belongs to. */
  readonly rootDir: string;
  readonly privateSession: boolean;
  /** A write to an outside service or page may have happened. Shared with every child scope. */
  mutationAttempted: boolean;
  /** Notes a write about to be sent. Returns what takes it back, for a write that was certainly refused. */
  readonly attemptMutation: () => () => void;
  /** Tells the watchdog that the work moves. */
  readonly progress: (stage?: ExecutionStage) => void;
  /** Writes down a change that is about to be made. `about` tells it from another one in the same place. */
  readonly beginDeed: (subject: ProposalSubject, about?: string) => Promise<void>;
  /** What is known to have been done, for work of several writes that is broken off between them. */
  readonly doneSoFar: { tell(): string };
}

export interface ExecutionStall {
  stage: string;
  idleMs: number;
}

export interface ExecutionWatchdogOptions {
  controller?: AbortController;
  id?: string;
  rootDir: string;
  privateSession?: boolean;
  /** Called at every renewal. */
  onProgress?: () => void;
  onStall?: (stall: ExecutionStall) => void;
  /** Hears of each change before it is made. */
  onDeed?: ExecutionScope['beginDeed'];
  idleMs?: number;
  schedule?: Schedule;
}

export type ExecutionErrorCode =
  'AGENT_EXECUTION_STALLED' | 'EXECUTION_OUTCOME_UNKNOWN' | 'REQUEST_CANCELLED';

/** Errors that end an execution are ordinary errors with these fields. */
export interface ExecutionError extends Error {
  code: ExecutionErrorCode;
  /** Of a stall: the last reported stage. */
  stage?: string;
  outcomeUnknown?: true;
  /** Of an unknown outcome: the journal's id of the write, when it has one. */
  operationId?: string;
  /** What the other side answered, fit to show. */
  said?: string;
}

/** A failed execution as the conversation shows it. */
export interface TaskFailureResult extends AgentTurnResult {
  ok: false;
  status: 'cancelled' | 'blocked';
  retryable: boolean;
  outcomeUnknown: boolean;
  pendingTask: null;
  assistantMessage: string;
  message: string;
}
