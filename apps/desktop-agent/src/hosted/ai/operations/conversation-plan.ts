import type { AIOperationFacts } from '#shared/ai/operations.ts';
import type { AIReply } from '#shared/ai/replies/replies.ts';
import { listOf, membersOf } from '#shared/checks.ts';
import { calendarSchedulingContext, localTime } from '#shared/local-time.ts';
import { plannerContextFacts } from '#shared/policy/context/planner-context.ts';
import { actionDefinition } from '../../../planner/action-catalog.ts';
import { connectionDomainsFromContexts } from '../../../planner/connection-domains.ts';
import type { PlannerCatalog } from '../../../planner/planner-catalog.ts';
import { missingRequiredActionFields } from '../../../planner/required-fields.ts';
import type { TaskBilling } from '../../credits/task-billing.ts';
import type { ProductPolicy } from '../../policy/product-policy.ts';
import { requireAIContextPolicy } from '../context-budgets.ts';
import { providerConversationTask } from '../provider-evidence.ts';
import type { AskOperation } from './ask-operation.ts';

/** What the caller knows of the turn. What the planner may choose from, and what day it is, is added here. */
export type ConversationPlanFacts = Omit<
  AIOperationFacts<'planConversationTurn'>,
  'actionCatalog' | 'pendingMissingFields' | 'schedulingContext' | 'localNow'
>;

export interface ConversationPlanning {
  planConversationTurn(facts: ConversationPlanFacts): Promise<AIReply<'planConversationTurn'>>;
}

export interface ConversationPlanTools {
  readonly billing: TaskBilling;
  readonly productPolicy: ProductPolicy;
  readonly plannerCatalog: Pick<PlannerCatalog, 'plannerActionCatalog'>;
}

export function createConversationPlanning(
  ask: AskOperation,
  { billing, productPolicy, plannerCatalog }: ConversationPlanTools,
): ConversationPlanning {
  return {
    planConversationTurn: (facts) =>
      billing.billAskOperation(() => {
        const { currentPlayer: _, ...told } = facts;
        return ask('planConversationTurn', {
          ...told,
          pendingTask: providerConversationTask(facts.pendingTask),
          pendingMissingFields: missingRequiredActionFields(facts.pendingTask),
          actionCatalog: plannerCatalog.plannerActionCatalog({
            surface: surfaceOf(facts),
            availableDomains: connectionDomainsFromContexts(
              listOf(facts.openTabs),
              // That the product knows a site does not mean that the person uses it.
              listOf(facts.savedApps).filter((site) => membersOf(site).source !== 'built_in_workflow'),
              // What waits for its connection can be changed before there is one.
              listOf(actionDefinition(membersOf(facts.pendingTask).action)?.connectionDomains),
            ),
          }),
          schedulingContext: calendarSchedulingContext(),
          localNow: localTime(),
          ...plannerContextFacts(facts, requireAIContextPolicy(productPolicy).planner),
        });
      }),
  };
}

function surfaceOf({ entrySurface, activePageContext }: ConversationPlanFacts) {
  if (entrySurface === 'auto_browse') return 'auto_browse';
  return activePageContext ? 'website_ask' : 'chat';
}
