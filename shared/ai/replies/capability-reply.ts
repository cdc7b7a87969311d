import type { Unread } from '../../checks.ts';

/** What an answer looked like while it was written, each time from its beginning. */
export interface DisplaySnapshot {
  readonly type: 'display.snapshot';
  readonly text: string;
}

export type UnreadSnapshots = Unread<readonly DisplaySnapshot[]> | undefined;

/** What a call has cost the service. */
export interface CallCost {
  readonly attempts: number;
  readonly unpricedAttempts: number;
  readonly estimatedStandardUsd: number;
}

/** The tokens that a call used. */
export interface CallUsage {
  readonly input_tokens: number;
  readonly output_tokens: number;
  readonly input_tokens_details?: { readonly cached_tokens?: number; readonly cache_write_tokens?: number };
}

interface Spent {
  readonly cost?: CallCost | undefined;
  readonly usage?: CallUsage | undefined;
}

/** What the hosted AI sends around the result of an operation. */
export interface OperationAnswer extends Spent {
  readonly schemaVersion: 1;
  readonly events: readonly DisplaySnapshot[];
  readonly result: unknown;
}

/** What it answers a recording with. */
export interface TranscriptAnswer extends Spent {
  readonly transcript: unknown;
}

export type CapabilityReply = OperationAnswer | TranscriptAnswer;

/** Why there is no result. */
export interface CallFailure {
  readonly message: string;
  readonly code?: string;
  readonly retryable?: boolean;
  readonly retryAfterSeconds?: number;
  /** Of an allowance that is used up. */
  readonly scope?: string;
  readonly limit?: number;
  readonly cost?: CallCost | undefined;
}

/** What it streams while it works on an operation, and at the end. */
export type OperationEvent =
  | {
      readonly type: 'operation.progress';
      readonly operation: string;
      readonly events: readonly DisplaySnapshot[] | undefined;
    }
  | ({ readonly type: 'operation.completed' } & OperationAnswer)
  | { readonly type: 'operation.failed'; readonly status: number; readonly error: CallFailure };
