import { isOneOf, textOf } from '../checks.ts';

/** What is paid for with credits. What it costs, the hosted service knows. */
export const CREDIT_CAPABILITIES = Object.freeze([
  'paid_workflow',
  'agent.orvanta.job_search',
  'agent.orvanta.meeting_note_taker',
] as const);
export type CreditCapability = (typeof CREDIT_CAPABILITIES)[number];

export function normalizedCreditCapability(value: unknown): CreditCapability {
  const capability = textOf(value).trim().toLowerCase();
  if (!isOneOf(capability, CREDIT_CAPABILITIES)) throw new Error('Unknown credit capability.');
  return capability;
}
