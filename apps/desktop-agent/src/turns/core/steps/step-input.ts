// What a step is given of what the steps before it found out.
import { type JsonRecord, membersOf, pick, textOf, type UnreadMembers } from '#shared/checks.ts';
import type { WrittenSource } from '#shared/publishing/contract.ts';
import { GIVEN_BY_STEPS, readStepOutput } from '#shared/tasks/step-output.ts';
import type { TaskPlanStep } from '#shared/tasks/task-plan.ts';
import { referencedTaskPlanStepIds, resolveTaskPlanReferences } from '#shared/tasks/task-plan-references.ts';
import { isReadByOthers } from '#shared/turns/action-definitions.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import { foundTextsFor } from './found-texts.ts';

/** A step's input with what other steps gave it. Null when one of them did not give what it needs. */
export async function resolvedInput(step: TaskPlanStep, outputs: JsonRecord, completedOutputs: JsonRecord) {
  const found = await foundTextsFor(step.capability, step.input, outputs);
  const completed = await foundTextsFor(step.capability, step.input, completedOutputs);
  try {
    const input = membersOf(resolveTaskPlanReferences(step.input, found, completed));
    return {
      ...input,
      ...informedDescription(step, input, found),
      ...sourceOfInvitation(step, input, found),
      ...addressFound(step, input),
    };
  } catch {
    return null;
  }
}

/**
 * The address in the answer of an earlier step. Asked for one alone, many models and apps say "Marta's email
 * address is marta@example.com."
 */
function addressFound({ capability, input: planned }: TaskPlanStep, { recipient }: TaskInputs): TaskInputs {
  const isFound = capability === 'send_email' && referencedTaskPlanStepIds(planned.recipient).length === 1;
  if (!isFound) return {};
  const words = textOf(recipient).split(/[\s<>()[\],;:"“”„*`]+/);
  const found = words
    .filter((word) => word.includes('@'))
    .map((word) => word.replace(/^['‘]|['’.!?]+$/g, ''));
  const [address, ...others] = new Set(found);
  return address && others.length === 0 ? { recipient: address } : {};
}

/**
 * The description with what the step needs and doesn't refer to: whoever works by a description knows only what it
 * says.
 */
function informedDescription(step: TaskPlanStep, input: TaskInputs, outputs: JsonRecord): TaskInputs {
  const description = textOf(input.description);
  // An answer gets all that was found, and guests read what was written for them.
  if (!description || step.capability === 'direct_answer' || isReadByOthers(step.capability)) return {};
  const referred = referencedTaskPlanStepIds(step.input);
  const found = step.dependsOn
    .filter((id) => !referred.includes(id))
    .map((id) => textOf(readStepOutput(outputs[id]).message))
    // A step that had to wait comes back with them.
    .filter((message) => message && !description.includes(message));
  return found.length > 0 ? { description: [description, GIVEN_BY_STEPS, ...found].join('\n\n') } : {};
}

/** Where an invitation finds what it lacks, such as the guests in who wrote to whom in a mail. */
function sourceOfInvitation(
  { capability, dependsOn }: TaskPlanStep,
  input: TaskInputs,
  outputs: JsonRecord,
): TaskInputs {
  if (capability !== 'send_calendar_invite' || input.source) return {};
  const found = dependsOn.map((id) => readStepOutput(outputs[id])).filter(({ message }) => textOf(message));
  if (found.length === 0) return {};
  const headers = pick(found.find(({ metadata }) => metadata) ?? {}, ['title', 'metadata']);
  const source: UnreadMembers<WrittenSource> = {
    ...headers,
    content: found.map(({ message }) => message).join('\n\n'),
  };
  return { source };
}
