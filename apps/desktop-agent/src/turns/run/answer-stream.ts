import type { AgentTurnProgressEvent } from '#shared/turns/running.ts';
import type { ExecutionEntry } from '../../execution/execution-registry.ts';
import type { AnswerSnapshotHandler } from '../../hosted/ai/scope/answer-snapshots.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { TurnClock } from './turn-clock.ts';

type StreamServices = Pick<RuntimeServices, 'agentTurnExecutions' | 'agentTurnResponseStreams'>;

/** Shows the answer while it is written: pushed to the page that asked, kept for pages that missed it. */
export interface AnswerStream {
  readonly show: AnswerSnapshotHandler;
  /** As far as it was written. */
  readonly written: () => string;
  readonly seen: () => { readonly responseDeltaCount: number; readonly firstResponseDeltaMs: number | null };
}

export interface AnswerStreamOptions {
  readonly execution: ExecutionEntry;
  readonly clock: TurnClock;
  /** Reaches the page only while it waits for the reply. */
  readonly pushProgress?: (progress: AgentTurnProgressEvent) => void;
  /** Not for private turns. */
  readonly keepDraft?: (text: string) => void;
}

export function createAnswerStream(
  { execution, clock, pushProgress, keepDraft }: AnswerStreamOptions,
  { agentTurnExecutions, agentTurnResponseStreams }: StreamServices,
): AnswerStream {
  const { threadId, turnId: streamTurnId } = execution;
  agentTurnResponseStreams.start(threadId, streamTurnId, { updatedAt: Date.now() });
  let written = '';
  let responseDeltaCount = 0;
  let firstResponseDeltaMs: number | null = null;

  function show(text: string): void {
    // A turn that was stopped has its last word already.
    if (execution.state !== 'running') return;
    written = text;
    responseDeltaCount++;
    agentTurnExecutions.progress(execution);
    if (firstResponseDeltaMs === null) {
      firstResponseDeltaMs = clock.elapsedMs();
      const first = { firstDeltaMs: firstResponseDeltaMs, firstDeltaLength: text.length };
      runtimeLog.info('agent-turn:stream', { threadId, streamTurnId, ...first });
    }
    agentTurnResponseStreams.update(threadId, streamTurnId, { text, done: false, updatedAt: Date.now() });
    keepDraft?.(text);
    pushProgress?.({ type: 'answer_delta', threadId, streamTurnId, text });
  }

  return Object.freeze({
    show,
    written: () => written,
    seen: () => ({ responseDeltaCount, firstResponseDeltaMs }),
  });
}
