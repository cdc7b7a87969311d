import { randomUUID } from 'node:crypto';

import type { BillingCapability } from '#shared/ai/billing-capabilities.ts';
import { membersOf } from '#shared/checks.ts';
import type { BillingRequest } from './billing-requests.ts';
import { type BillingReservation, billingScope } from './billing-scope.ts';
import type { Settlement, TaskOutcome } from './settlements.ts';

export interface TaskCreditOptions<Result> extends Omit<BillingReservation, 'requestId' | 'capability'> {
  readonly requestId?: string;
  /** Whether the task did what it is paid for; else when its `ok` is true. */
  readonly success?: (result: Result) => boolean;
  /** What the settlement tells of the result. */
  readonly outcome?: (result: Result) => TaskOutcome;
  readonly failureOutcome?: (error: unknown) => TaskOutcome;
  /** Has a price of its own inside another task, too. */
  readonly independent?: boolean;
  /** Makes sure of the credits first; without them the task does not run. */
  readonly reserve?: boolean;
}

export type WithTaskCredits = <Result>(
  capability: BillingCapability,
  run: () => Promise<Result>,
  options?: TaskCreditOptions<Result>,
) => Promise<Result>;

/**
 * Runs a task whose hosted calls draw on one reservation, and settles it afterwards, in the background: no trouble
 * with the bill undoes finished work. A task inside another one belongs to that.
 */
export function createTaskCredits(
  billingRequest: BillingRequest,
  settleLater: (settlement: Settlement) => void,
): WithTaskCredits {
  return async (capability, run, options = {}) => {
    const {
      independent,
      reserve,
      success = isOk,
      outcome = nothing,
      failureOutcome = nothing,
      ...details
    } = options;
    if (billingScope.getStore() && !independent) return run();

    const { requestId = randomUUID(), agentId, automationId, seconds } = details;
    const reservation = { requestId, capability, agentId, automationId, seconds };
    if (reserve) await billingRequest('/reserve', { requestId, capability, agentId, automationId });
    const settle = (status: Settlement['status'], told: TaskOutcome) =>
      settleLater({ ...reservation, status, outcome: told });
    const result = await billingScope.run(reservation, run).catch((error: unknown) => {
      settle('failed', failureOutcome(error));
      throw error;
    });
    settle(success(result) ? 'completed' : 'failed', outcome(result));
    return result;
  };
}

function isOk(result: unknown): boolean {
  return membersOf(result).ok === true;
}

const nothing = (): TaskOutcome => ({});
