import { type JsonRecord, textOf } from '#shared/checks.ts';
import { maskText } from '#shared/secrets/typed-secrets.ts';
import type { TaskPlan, TaskPlanStep } from '#shared/tasks/task-plan.ts';
import { withoutReferences } from '#shared/tasks/task-plan-references.ts';
import { actionDefinition } from '../../../planner/action-catalog.ts';

const LONGEST_NAME = 80;

interface Stopped {
  readonly taskPlan: TaskPlan;
  readonly outputs: JsonRecord;
}

/** What a task leaves undone that ends at one of its steps. */
export const leftOutSteps = ({ taskPlan: { steps }, outputs }: Stopped, endedAt: unknown) =>
  steps.filter(({ id }) => id !== endedAt && !(id in outputs));

/** Names what a task leaves undone. Empty when that was all there was left to do. */
export function leftOutNote(left: readonly TaskPlanStep[], mayHaveBegun = false): string {
  if (left.length === 0) return '';
  const names = left.map(nameOf).join(', ');
  return `The rest of this task ${mayHaveBegun ? 'may not have been' : 'was not'} done: ${names}.`;
}

function nameOf({ capability, input }: TaskPlanStep): string {
  const { path, title, subject, description, service, recipient, email } = input;
  // Each name stands within a sentence.
  const about = maskText(firstText(path, title, subject, description)).replace(/\.$/, '');
  const action = capability === 'direct_answer' ? '' : (actionDefinition(capability)?.title ?? '');
  const shortened = about.length > LONGEST_NAME ? `${about.slice(0, LONGEST_NAME)}…` : about;
  // Of several mails with one subject it is the only difference.
  const who = firstText(recipient, email);
  return [textOf(service) || action, shortened && `“${shortened}”`, who && `(${who})`]
    .filter(Boolean)
    .join(' ');
}

const firstText = (...members: readonly unknown[]) =>
  members.map((text) => withoutReferences(textOf(text))).find((text) => /[\p{L}\p{N}]/u.test(text)) ?? '';
