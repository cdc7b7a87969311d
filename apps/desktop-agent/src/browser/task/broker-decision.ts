import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import type { BrowserDecisionContext, Decide } from './types.ts';

/** Has the hosted AI make the decisions of a browser task. */
export function createBrokerDecision(ai: Pick<HostedAI, 'requestAIOperation'>): Decide {
  return (kind, context) =>
    ai.requestAIOperation(
      'browserMCPDecision',
      kind === 'cache_feedback'
        ? { kind, context, canvasImages: [] }
        : { kind, context: browserMCPDecisionContext(kind, context), canvasImages: context.canvasImages },
    );
}

/**
 * The context as it is sent, without its pictures. The review of a completion is to be a look of its own at the
 * page, so it hears nothing of what the planner meant, worked out or answered.
 */
export function browserMCPDecisionContext(
  kind: 'step' | 'review',
  { canvasImages: _, ...context }: BrowserDecisionContext,
): Omit<BrowserDecisionContext, 'canvasImages'> {
  if (kind !== 'review' || context.proposal?.status !== 'complete') return context;
  const { calculation: _calculation, lastToolResult: _result, canvasAttempt, ...seen } = context;
  return {
    ...seen,
    proposal: { ...context.proposal, message: '', evidence: '' },
    journal: context.journal.map(({ purpose: _purpose, ...entry }) => entry),
    ...(canvasAttempt && {
      canvasAttempt: { ...canvasAttempt, entries: canvasAttempt.entries.map(({ x, y }) => ({ x, y })) },
    }),
  };
}
