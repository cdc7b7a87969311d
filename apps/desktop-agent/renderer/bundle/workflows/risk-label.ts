import type { RiskLevel } from '#shared/risk-levels.ts';

const RISK_LABELS: Readonly<Record<RiskLevel, string>> = {
  read_only: 'Read only',
  navigation: 'Navigation',
  form_fill: 'Form fill',
  state_change: 'Needs approval',
  financial: 'Financial',
};

/** The access that an action or a draft needs, in the user's words. */
export function workflowRiskLabel(risk: RiskLevel | undefined): string {
  return (risk && RISK_LABELS[risk]) || 'Standard access';
}
