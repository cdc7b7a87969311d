import { AsyncLocalStorage } from 'node:async_hooks';

import type { BillingCapability } from '#shared/ai/billing-capabilities.ts';

/** What a task draws its credits on. */
export interface BillingReservation {
  readonly requestId: string;
  readonly capability?: BillingCapability;
  readonly agentId?: string;
  readonly automationId?: string;
  /** Of speech, where that is what is paid for. */
  readonly seconds?: number;
}

/** What is asked of the AI for one turn of a conversation, on one reservation. */
export interface AskBillingSession {
  requestId: string;
  /** An operation ran under the reservation. */
  used: boolean;
  /** An operation gave an answer worth its credits. */
  eligible: boolean;
}

/** The reservation of the work under way, for all that it calls. */
export const billingScope = new AsyncLocalStorage<BillingReservation>();

export const askBillingSession = new AsyncLocalStorage<AskBillingSession>();

/** Tells the hosted service which reservation a call draws on. */
export function billingHeaders(): Record<string, string> {
  const { requestId, capability, agentId, automationId, seconds } = billingScope.getStore() ?? {};
  if (!requestId) return {};
  return {
    'x-orvan-billing-reservation': requestId,
    ...(capability && { 'x-orvan-billing-capability': capability }),
    ...(agentId && { 'x-orvan-billing-agent-id': agentId }),
    ...(automationId && { 'x-orvan-billing-automation-id': automationId }),
    ...(seconds && { 'x-orvan-billing-seconds': String(seconds) }),
  };
}
