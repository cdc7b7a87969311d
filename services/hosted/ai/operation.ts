import type { AIOperation } from '#shared/ai/operations.ts';

export type AnsweredOperation = AIOperation | 'voice.transcription';

export interface OperationQuestion {
  readonly operation: AnsweredOperation;
  readonly facts: unknown;
  readonly agentId?: unknown;
  readonly automationId?: unknown;
  readonly personalAgentProfile?: unknown;
  /** Aborts when nobody waits for the answer any more. */
  readonly signal: AbortSignal;
  /** Hears an answer grow, each time from its beginning. Only texts that the person reads as they are. */
  readonly tell?: (textSoFar: string) => void;
}

export interface OperationResult<Result = unknown> {
  readonly result: Result;
  /** What the answer looked like while it was written, each time from its beginning. */
  readonly snapshots?: readonly string[];
  readonly cost?: {
    readonly attempts: number;
    readonly unpricedAttempts: number;
    readonly estimatedStandardUsd: number;
  };
  readonly usage?: {
    readonly input_tokens: number;
    readonly output_tokens: number;
    readonly input_tokens_details?: { readonly cached_tokens?: number; readonly cache_write_tokens?: number };
  };
}

/** Why there is no result. */
export interface OperationFailure {
  readonly status: number;
  readonly error: {
    readonly message: string;
    readonly code?: string;
    readonly retryable?: boolean;
    readonly retryAfterSeconds?: number;
    readonly scope?: string;
    readonly limit?: number;
    readonly cost?: OperationResult['cost'];
  };
}

/** A reply spelled out byte by byte, piece by piece. */
export interface OperationStream {
  readonly pieces: readonly string[];
  /** The connection breaks after the last piece. */
  readonly breaksOff?: boolean;
}

export type OperationReply = OperationResult | OperationFailure | OperationStream;

export type AnswerOperation = (question: OperationQuestion) => OperationReply | Promise<OperationReply>;
