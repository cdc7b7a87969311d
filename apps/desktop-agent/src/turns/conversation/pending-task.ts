import { isDeepStrictEqual } from 'node:util';
import { isRecord, type JsonRecord, textOf, withoutAbsent } from '#shared/checks.ts';
import type { WrittenSource } from '#shared/publishing/contract.ts';
import type { PendingTask } from '#shared/turns/execution.ts';
import { isPlainYes } from '#shared/turns/plain-yes.ts';
import type { PlannedTask, PlannedTurn } from '#shared/turns/plan.ts';
import type { ActionPrompts } from '../../planner/action-prompts.ts';
import { missingRequiredActionFields } from '../../planner/required-fields.ts';

/** The plan, as that of a new task when none waits that it could go on with. */
export function normalizePendingTaskRelationship(
  planned: PlannedTurn,
  pendingTask: PendingTask | null,
): PlannedTurn {
  const isRelated = planned.relationship === 'continue_pending' || planned.relationship === 'related_request';
  if (pendingTask || !isRelated) return planned;
  return { ...planned, relationship: 'new_task', use_evidence_cache: false };
}

type Source = { readonly [Name in keyof WrittenSource]?: unknown };
const SOURCE = 'source' satisfies keyof PlannedTask;

export interface MergedTask {
  /** The first field that changed, else `task`. */
  field: string;
  changedFields: string[];
  task: PendingTask;
}

/** Puts what the user just said into the task that asked for it. Null when the plan is about something else. */
export function mergePlannedPendingTask(
  pendingTask: PendingTask | null,
  planned: PlannedTurn,
  followUp = '',
): MergedTask | null {
  const plannedTask = planned.task ?? {};
  const isContinued =
    planned.relationship === 'continue_pending' && plannedTask.action === pendingTask?.action;
  if (!pendingTask || !isContinued) return null;

  const known: JsonRecord = pendingTask;
  // An invitation was completed from the earlier one already: a text that is still empty was refused.
  const isComplete = plannedTask.action === 'send_calendar_invite' && planned.status === 'ready';
  const isRefused = (field: string, value: unknown) => isComplete && field === 'content' && value === '';
  const changes = Object.entries(plannedTask)
    .map(
      ([field, value]) =>
        [field, field === SOURCE ? changedSource(pendingTask.source, value) : value] as const,
    )
    .filter(([field, value]) => (value ?? '') !== '' || isRefused(field, value))
    .filter(([field, value]) => value !== known[field]);
  if (changes.length === 0) {
    const [missing, ...others] = missingRequiredActionFields(pendingTask);
    // A bare reply answers the one question that was asked. A yes agrees to the task, and is no subject of a mail.
    const said = followUp.trim();
    if (missing && others.length === 0 && said && !isPlainYes(said)) changes.push([missing, said]);
  }
  const changedFields = changes.map(([field]) => field);
  return {
    field: changedFields[0] ?? 'task',
    changedFields,
    task: { ...pendingTask, ...Object.fromEntries(changes) },
  };
}

/**
 * The text that a task works with, after a change. Whoever renames it means the same text. Changed, it is no longer the
 * document that was saved of it.
 */
export function changedSource(known: unknown, planned: unknown): unknown {
  if (!isRecord(known) || !isRecord(planned)) return planned;
  const before = unsavedText(known);
  const changed = { ...before, ...unsavedText(planned) };
  return isDeepStrictEqual(changed, before) ? known : changed;
}

function unsavedText({ document: _saved, answer, body = answer, ...rest }: Source): Source {
  return withoutAbsent<Source>({ ...rest, body });
}

/** Holds a plan to what its action needs: it becomes a question while something is missing. */
export function normalizePlannedTurn(
  planned: PlannedTurn,
  { promptForActionFields }: Pick<ActionPrompts, 'promptForActionFields'>,
): PlannedTurn {
  // A related request runs an action of its own while the incomplete task goes on waiting.
  if (!planned.task || planned.relationship === 'related_request') return planned;
  const task = { ...planned.task, action: planned.task.action || planned.action };
  const isInvitation = task.action === 'send_calendar_invite';
  const isAsking = planned.status === 'needs_input';
  const missing = missingRequiredActionFields(task);
  if (missing.length === 0) {
    const isComplete = isInvitation && isAsking;
    return isComplete
      ? { ...planned, status: 'ready', action: task.action, task, missing_fields: [] }
      : { ...planned, task };
  }

  const ownQuestion = isAsking && !(isInvitation && missing.length > 1) && textOf(planned.assistant_message);
  return {
    ...planned,
    status: 'needs_input',
    action: task.action,
    task,
    missing_fields: missing,
    assistant_message: ownQuestion || promptForActionFields(task.action, missing),
  };
}
