import { matches } from '../checks.ts';
import { nullable, oneOf, record, type Shape } from '../shapes.ts';
import type { ActionId } from '../turns/action-definitions.ts';

export const EMPLOYEE_WORKFLOW_ACTIONS = Object.freeze([
  'slack_user_invite',
  'slack_user_remove',
  'jira_user_remove',
  'google_workspace_user_create',
  'google_workspace_user_delete',
  'atlassian_user_invite',
  'atlassian_user_delete',
] as const satisfies readonly ActionId[]);

/** Whether it names one person and what is to happen with their account. No workflow is fine. */
export const validateEmployeeWorkflow: Shape = nullable(
  record({
    action: oneOf(...EMPLOYEE_WORKFLOW_ACTIONS),
    email: (value) => matches(value, /@/) && value.length <= 320,
  }),
);
