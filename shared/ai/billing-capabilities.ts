import { isOneOf, textOf } from '../checks.ts';

/** For pictures. The service chooses between them for each one. */
export const IMAGE_CAPABILITIES = ['image_generation_standard', 'image_generation_large'] as const;

/** What a task may be authorized for on its own, without a reservation. */
const CREDIT_CAPABILITIES = [
  'paid_workflow',
  'agent.orvanta.job_search',
  'agent.orvanta.meeting_note_taker',
] as const;
export type CreditCapability = (typeof CREDIT_CAPABILITIES)[number];

/** All that is paid for with credits. What it costs, the hosted service knows. */
export const BILLING_CAPABILITIES = [
  'basic_ask',
  'live_search',
  'connected_app',
  'voice_dictation',
  'saved_workflow',
  ...CREDIT_CAPABILITIES,
  ...IMAGE_CAPABILITIES,
] as const;
export type BillingCapability = (typeof BILLING_CAPABILITIES)[number];

export function normalizedCreditCapability(value: unknown): CreditCapability {
  const capability = textOf(value).trim().toLowerCase();
  if (!isOneOf(capability, CREDIT_CAPABILITIES)) throw new Error('Unknown credit capability.');
  return capability;
}
