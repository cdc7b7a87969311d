/** What a skill or workflow may do at worst, from the most harmless to the gravest. */
export const RISK_LEVELS = Object.freeze([
  'read_only',
  'navigation',
  'form_fill',
  'state_change',
  'financial',
] as const);

export type RiskLevel = (typeof RISK_LEVELS)[number];
