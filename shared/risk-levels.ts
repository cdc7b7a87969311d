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

/** Whether a browser plan of the hosted planner may have this risk. */
export function isBrowserPlanRisk(risk: unknown): risk is Exclude<RiskLevel, 'financial'> {
  return risk !== 'financial' && riskRank(risk) >= 0;
}

/** The higher, the graver; -1 for what is no risk level. */
export function riskRank(risk: unknown): number {
  return (RISK_LEVELS as readonly unknown[]).indexOf(risk);
}
