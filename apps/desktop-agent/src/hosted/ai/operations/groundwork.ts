import type { AIOperationFacts } from '#shared/ai/operations.ts';
import type { AIReply } from '#shared/ai/replies/replies.ts';
import { isBillable } from '../../credits/ask-billing.ts';
import type { TaskBilling } from '../../credits/task-billing.ts';
import type { ProductPolicy } from '../../policy/product-policy.ts';
import type { AskOperation } from './ask-operation.ts';

export type PrepareTodoGroundwork = (
  facts: AIOperationFacts<'prepareTodoGroundworkWithAI'>,
) => Promise<AIReply<'prepareTodoGroundworkWithAI'>>;

export function createPrepareTodoGroundwork(
  ask: AskOperation,
  { billTask }: TaskBilling,
  productPolicy: ProductPolicy,
): PrepareTodoGroundwork {
  return async (facts) => {
    const prepare = () => ask('prepareTodoGroundworkWithAI', facts);
    const { researchRequired } = productPolicy.requireFeatureProductPolicy('todoGroundwork');
    return researchRequired ? billTask('live_search', prepare, { success: isBillable }) : prepare();
  };
}
