import { TASK_PLAN_SCHEMA_VERSION, type TaskPlan, type TaskPlanStep } from '#shared/tasks/task-plan.ts';

/** A plan of several steps, for tests that care only what each step does. */
export function taskPlanOf(...steps: Pick<TaskPlanStep, 'id' | 'capability' | 'input'>[]): TaskPlan {
  return {
    schemaVersion: TASK_PLAN_SCHEMA_VERSION,
    goal: 'Get it done',
    steps: steps.map((step) => ({ approvalRequired: false, verification: 'Done', dependsOn: [], ...step })),
  };
}
