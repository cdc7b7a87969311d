import type { AgentTurnResult, AgentTurnServerState } from '#shared/turns/result.ts';
import type { BackgroundJob } from '../../execution/background-jobs.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { readTurnInputs } from '../inputs/turn-inputs.ts';
import { commitOutcome } from '../results/commit-outcome.ts';
import { startedTaskEvents } from '../results/turn-analytics.ts';
import { delegateTurn } from './delegate-turn.ts';
import { passHostedAccessGate } from './hosted-access-gate.ts';
import { keepQuestion } from './keep-question.ts';
import { prepareTurn } from './prepare-turn.ts';
import type { Turn } from './turn.ts';

/** What came of a turn, ready to be settled. */
export interface TurnOutcome {
  readonly result: AgentTurnResult;
  /** What the stream of the answer ends with, when it isn't the answer itself. */
  readonly text?: string;
  /** What the thread holds afterwards; absent when the turn ended before it did anything. */
  readonly thread?: Pick<AgentTurnServerState, 'hasPendingTask' | 'hasEvidenceCache' | 'signIns'>;
  /** What need not hold the reply up. */
  readonly afterwards?: readonly BackgroundJob[];
}

/** The stages of a turn in their order: everything between the acceptance of a turn and its end. */
export async function passTurnStages(turn: Turn, services: RuntimeServices): Promise<TurnOutcome> {
  const refusal = await passHostedAccessGate(turn, services);
  if (refusal) return { result: refusal };
  const read = await readTurnInputs(turn, services);
  if ('refusal' in read) return { result: read.refusal };
  const { inputs } = read;
  keepQuestion(turn, services);

  const { taskUsage, taskAnalytics, backgroundJobs } = services;
  if (!turn.privateSession && inputs.turnKind === 'initial') taskUsage.recordAcceptedTask();
  backgroundJobs.enqueue(startedTaskEvents(turn, inputs, taskAnalytics));

  const prepared = await prepareTurn(turn, inputs, services);
  const result = await delegateTurn(prepared, services);
  return commitOutcome(prepared, result, services);
}
