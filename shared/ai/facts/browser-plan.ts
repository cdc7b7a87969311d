import { validateEmployeeWorkflow } from '../../catalog/employee-workflow.ts';
import { type JsonRecord, membersOf } from '../../checks.ts';
import { both, having } from '../../shapes.ts';
import { validateBrowserSkill, validateRecordedWorkflowFacts } from '../../skills/browser-skill-facts.ts';
import { type BrowserPlanKind, validateBrowserPlanningContext } from '../planning-feedback.ts';

const hasValidParts = having({
  browserSkill: validateBrowserSkill,
  recordedWorkflow: validateRecordedWorkflowFacts,
  employeeWorkflow: validateEmployeeWorkflow,
  planningContext: validateBrowserPlanningContext,
});

/** Whether facts ask for a browser plan. One may change something only where what led to it allows that. */
export const isBrowserPlanRequest = both(hasValidParts, (facts) => {
  const { planningContext } = membersOf(facts);
  if (!planningContext) return true;
  const { kind } = planningContext as { readonly kind: BrowserPlanKind };
  return PERMISSIONS[kind](membersOf(facts), membersOf(planningContext));
});

const PERMISSIONS: Readonly<Record<BrowserPlanKind, (facts: JsonRecord, context: JsonRecord) => boolean>> = {
  step_recovery: () => true,
  research_question: () => true,
  approved_continuation: mayChange,
  recorded_replay: (facts) => !mayChange(facts),
  application_field_mapping: fillsOnly,
  application_draft: fillsOnly,
  jira_issue_draft: (facts, { submit }) => !submit || mayChange(facts),
};

function mayChange({ allowStateChanges }: JsonRecord): boolean {
  return allowStateChanges === true;
}

function fillsOnly(facts: JsonRecord): boolean {
  return facts.applicationFill === true && !mayChange(facts);
}
