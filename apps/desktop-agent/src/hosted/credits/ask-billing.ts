import { randomUUID } from 'node:crypto';

import type { Answer } from '#shared/ai/replies/answers.ts';
import { type JsonRecord, membersOf, type Unread } from '#shared/checks.ts';
import { errorCode } from '#shared/coded-error.ts';
import type { BillingRequest } from './billing-requests.ts';
import { type AskBillingSession, askBillingSession, billingScope } from './billing-scope.ts';
import type { Settlement } from './settlements.ts';
import type { WithTaskCredits } from './task-credits.ts';

export type AskCapability = 'basic_ask' | 'live_search';

export interface AskBilling {
  /** Lets all that one turn of a conversation asks of the AI share one reservation. */
  withAskBillingSession<Result>(turn: () => Promise<Result>): Promise<Result>;
  /** Runs an operation that answers the user. It costs credits when its result says that it was worth them. */
  billAskOperation<Result extends JsonRecord>(
    operation: (capability: AskCapability) => Promise<Result>,
    options?: { readonly research?: boolean },
  ): Promise<Result>;
  /** For the start of a task with a price of its own: what was asked on the way to it is free. */
  releaseAskReceipt(): Promise<void>;
}

export function createAskBilling(
  billingRequest: BillingRequest,
  settleLater: (settlement: Settlement) => void,
  withTaskCredits: WithTaskCredits,
): AskBilling {
  return {
    async withAskBillingSession(turn) {
      if (askBillingSession.getStore()) return turn();
      const session: AskBillingSession = { requestId: randomUUID(), used: false, eligible: false };
      const settle = (status: Settlement['status']) => {
        if (!session.used) return;
        settleLater({ requestId: session.requestId, capability: 'basic_ask', status, outcome: {} });
      };
      const result = await askBillingSession.run(session, turn).catch((error: unknown) => {
        settle('failed');
        throw error;
      });
      settle(session.eligible ? 'completed' : 'failed');
      return result;
    },

    async billAskOperation(operation, { research = false } = {}) {
      const session = askBillingSession.getStore();
      if (session && !billingScope.getStore()) {
        session.used = true;
        const reservation = { requestId: session.requestId, capability: 'basic_ask' } as const;
        const result = await billingScope.run(reservation, () =>
          operation(research ? 'live_search' : 'basic_ask'),
        );
        session.eligible ||= isBillable(result);
        return result;
      }

      const bill = (capability: AskCapability) =>
        withTaskCredits(capability, () => operation(capability), { success: isBillable });
      if (research) return bill('live_search');
      return bill('basic_ask').catch((error: unknown) => {
        if (errorCode(error) !== 'AI_SEARCH_AUTHORIZATION_REQUIRED') throw error;
        return bill('live_search');
      });
    },

    async releaseAskReceipt() {
      const session = askBillingSession.getStore();
      if (!session?.used || session.eligible) return;
      await billingRequest('/settle', { requestId: session.requestId, status: 'failed' });
      session.used = false;
      session.requestId = randomUUID();
    },
  };
}

/** Whether an answer was worth its credits, as the service says. */
export function isBillable(result: unknown): boolean {
  const { billingCompletion } = membersOf(result as Unread<Answer>);
  return membersOf(billingCompletion).eligible === true;
}
