import { membersOf, pick } from '#shared/checks.ts';
import type { PendingTask } from '#shared/turns/execution.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import { withStepInputs } from '../../planner/retained-task.ts';
import type { ProposedStep } from './proposed-step.ts';

const EDITABLE: readonly (keyof TaskInputs)[] = [
  'title',
  'attendees',
  'startsAt',
  'timeZone',
  'durationMinutes',
  'description',
  'addGoogleMeet',
];

/** An invitation with what the person has changed in its card. */
export function editedInvitation(invitation: unknown, changes: unknown): TaskInputs {
  return { ...membersOf(invitation), ...pick(membersOf(changes), EDITABLE) };
}

/** The task of an invitation, as that stands now: it is what the next message changes. */
export function taskOfInvitation(task: PendingTask, invitation: TaskInputs): PendingTask {
  const inputs: TaskInputs = { ...invitation, content: invitation.description };
  return withStepInputs(task, inputs);
}

/** The task of a step with what the person is changing in its card. Once they discard that, it is as it was shown. */
export function taskWithDraft({ pendingTask, plans, draft }: ProposedStep): PendingTask | null {
  const invitation = plans.calendarApiPlan?.draft;
  if (!pendingTask || !draft || !invitation) return pendingTask;
  return taskOfInvitation(pendingTask, editedInvitation(invitation, draft.values));
}
