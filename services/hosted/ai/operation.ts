import type { AIOperation } from '#shared/ai/operations.ts';
import type { CallFailure, OperationAnswer } from '#shared/ai/replies/capability-reply.ts';
import type { WrittenReply } from '#shared/ai/replies/replies.ts';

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

export interface OperationResult<Result = unknown> extends Pick<OperationAnswer, 'cost' | 'usage'> {
  readonly result: Result;
  /** What the answer looked like while it was written, each time from its beginning. */
  readonly snapshots?: readonly string[];
}

/** Why there is no result. */
export interface OperationFailure {
  readonly status: number;
  readonly error: CallFailure;
}

/** A reply spelled out byte by byte, piece by piece. */
export interface OperationStream {
  readonly pieces: readonly string[];
  /** The connection breaks after the last piece. */
  readonly breaksOff?: boolean;
}

export type OperationReply<Result = unknown> = OperationResult<Result> | OperationFailure | OperationStream;

export type AnswerOperation<Result = unknown> = (
  question: OperationQuestion,
) => OperationReply<Result> | Promise<OperationReply<Result>>;

/** How an area answers an operation. `think` is the model, or whatever stands in for it. */
export type AreaAnswer<Operation extends AIOperation> = (
  question: OperationQuestion,
  think: AnswerOperation<WrittenReply<Operation>>,
) => Promise<OperationReply<WrittenReply<Operation>>>;

/**
 * An answer of any area, for whoever only passes the question on. The guides hold `think` to what each
 * operation gives.
 */
export type AnyAreaAnswer = (
  question: OperationQuestion,
  think: AnswerOperation<never>,
) => Promise<OperationReply>;
