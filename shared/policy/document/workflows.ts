import { membersOf } from '../../checks.ts';
import { policyText, policyTexts } from './policy-values.ts';

/** When the user is offered to record a workflow after a task in the browser failed. */
export interface WorkflowRecoveryPolicy {
  readonly enabled: boolean;
  /** Only when the task got as far as a step that failed. */
  readonly requireFailedTrace: boolean;
  readonly excludedReasons: readonly string[];
  readonly guidance: string;
  readonly recordTitle: string;
  readonly recordDetail: string;
}

/** Headings of the score table under a workflow's answer. */
export interface WorkflowScorecardCopy {
  readonly heading: string;
  readonly nameColumn: string;
  readonly totalColumn: string;
}

export function validateWorkflowRecovery(value: unknown): WorkflowRecoveryPolicy {
  const { enabled, requireFailedTrace, ...section } = membersOf(value);
  if (typeof enabled !== 'boolean' || typeof requireFailedTrace !== 'boolean') {
    throw new Error('Invalid workflow recovery policy.');
  }
  return {
    enabled,
    requireFailedTrace,
    excludedReasons: policyTexts(section.excludedReasons),
    guidance: policyText(section.guidance, 1_000),
    recordTitle: policyText(section.recordTitle, 1_000),
    recordDetail: policyText(section.recordDetail, 1_000),
  };
}

export function validateWorkflowScorecard(value: unknown): WorkflowScorecardCopy {
  const { heading, nameColumn, totalColumn } = membersOf(value);
  return {
    heading: tableText(heading),
    nameColumn: tableText(nameColumn),
    totalColumn: tableText(totalColumn),
  };
}

/** Reads a text that will stand in a Markdown table, which a bar or a line break would tear. */
function tableText(value: unknown): string {
  const text = policyText(value, 120);
  if (!text.trim() || /[|\r\n]/.test(text)) throw new Error('Invalid workflow scorecard copy.');
  return text;
}
