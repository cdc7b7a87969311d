import type { AIOperationFacts } from '#shared/ai/operations.ts';
import type { Answer } from '#shared/ai/replies/answers.ts';
import type { TaskBilling } from '../../credits/task-billing.ts';
import type { AskOperation } from './ask-operation.ts';

/** Answers for the user. They cost credits when they were worth it, which their `billingCompletion` says. */
export interface Answers {
  answerWithOpenAI(facts: AIOperationFacts<'answerWithOpenAI'>): Promise<Answer>;
  answerAskPageWithAI(facts: AIOperationFacts<'answerAskPageWithAI'>): Promise<Answer>;
  answerFromEvidenceCache(facts: AIOperationFacts<'answerFromEvidenceCache'>): Promise<Answer>;
}

export function createAnswers(ask: AskOperation, { billAskOperation }: TaskBilling): Answers {
  return {
    answerWithOpenAI: (facts) =>
      billAskOperation(
        (capability) => {
          const researched = capability === 'live_search' && { requiresCurrentData: true };
          return ask('answerWithOpenAI', { ...facts, ...researched });
        },
        { research: facts.requiresCurrentData === true },
      ),

    answerAskPageWithAI: (facts) =>
      billAskOperation(
        (capability) => {
          const researched = capability === 'live_search' && { forceResearch: true };
          return ask('answerAskPageWithAI', { ...facts, ...researched });
        },
        { research: facts.forceResearch === true },
      ),

    answerFromEvidenceCache: (facts) => billAskOperation(() => ask('answerFromEvidenceCache', facts)),
  };
}
