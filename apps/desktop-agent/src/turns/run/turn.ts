import type { BrowserExecutionOwner } from '../../browser/contract.ts';
import type { ExecutionEntry } from '../../execution/execution-registry.ts';
import type { TodoTurns } from '../../home/contract.ts';
import type { Reply } from '../approvals/replies.ts';
import type { TurnRequest } from '../inputs/turn-request.ts';
import type { TurnHandle } from '../thread/thread-state-store.ts';
import type { AnswerStream } from './answer-stream.ts';
import type { TurnDeeds } from './keep-deeds.ts';
import type { TurnClock } from './turn-clock.ts';

/** A turn that was accepted. From here on it belongs to the runtime, whatever becomes of the page that sent it. */
export interface Turn {
  readonly request: TurnRequest;
  readonly threadId: string;
  readonly turnId: string;
  readonly privateSession: boolean;
  readonly execution: ExecutionEntry;
  /** Aborts when the user stops the turn or it stalls. */
  readonly signal: AbortSignal;
  readonly thread: TurnHandle;
  readonly clock: TurnClock;
  readonly answer: AnswerStream;
  readonly deeds: TurnDeeds;
  /**
   * The message, until it is understood. What waits for approval is not carried out before it is known whether this
   * changes it.
   */
  readonly reply: Reply;
  /** Absent when the turn is private: nobody is told how it ends. */
  readonly tellTodo?: ReturnType<TodoTurns['begin']> | undefined;
}

export function turnBrowserOwner({ threadId, turnId, execution }: Turn): BrowserExecutionOwner {
  return { taskId: threadId, turnId, surfaceId: execution.surfaceId };
}
