/** What a skill or workflow may do at worst, from the most harmless to the gravest. */
export const RISK_LEVELS = Object.freeze([
  'read_only',
  'navigation',
  'form_fill',
  'state_change',
  'financial',
] as const);

export type RiskLevel = (typeof RISK_LEVELS)[number];

/** Whether what has this risk waits for the user's approval. */
export function requiresApproval(risk: unknown): boolean {
  return risk === 'state_change' || risk === 'financial';
}
