// What a skill calls sensitive, such as a first password, is shown once and never stored.
import { isRecord, listOf, membersOf, textOf } from '../checks.ts';
import type { WorkflowRun } from './run.ts';

export const REDACTED = '[redacted]';

/** The shortest text that is looked for in others. A shorter one is too likely to stand there by chance. */
const SHORTEST_MENTION = 4;

/** A copy of the run without its sensitive outputs, wherever they have got to. */
export function redactSensitiveWorkflowOutputs(live: WorkflowRun): WorkflowRun {
  const run = structuredClone(live);
  redactRunInPlace(run);
  return run;
}

/** Takes the sensitive outputs out of a run as a page or a file holds it, of which any member may be missing. */
export function redactRunInPlace(run: object): void {
  const { stepRuns, output, pending } = membersOf(run);
  const steps = listOf(stepRuns).filter(isRecord);
  if (!steps.some(({ sensitiveOutputFields }) => listOf(sensitiveOutputFields).length > 0)) return;
  const redact = createRedactor(steps);

  for (const step of steps) {
    const outputs = [...outputsOf(step), ...[membersOf(output)[textOf(step.id)]].flat()];
    for (const [holder, field] of sensitiveMembers(step, outputs)) holder[field] = REDACTED;
  }
  // Ids, statuses and tokens stay as they are, whatever a secret may look like.
  const data = ['input', 'output', 'message', 'error', 'preview', 'review', 'confirmation'];
  const prepared = steps.map(({ approvalPreparation }) => approvalPreparation);
  const iterations = steps.flatMap((step) => listOf(step.iterations));
  for (const holder of [run, pending, ...steps, ...iterations, ...prepared].filter(isRecord)) {
    for (const name of [...data, 'calendarApiPlan']) if (name in holder) holder[name] = redact(holder[name]);
  }
}

/** Makes copies of data without the values that these steps call sensitive. */
export function createRedactor(stepRuns: readonly object[]): (value: unknown) => unknown {
  const secrets = stepRuns
    .flatMap((step) => sensitiveMembers(step, outputsOf(step)))
    .flatMap(([holder, field]) => leavesOf(holder[field]))
    .filter((secret) => secret !== REDACTED);
  const mentions = secrets
    .map(textOf)
    .filter(({ length }) => length >= SHORTEST_MENTION)
    .sort((a, b) => b.length - a.length);

  return function redact(value: unknown): unknown {
    if (Array.isArray(value)) return value.map(redact);
    if (isRecord(value))
      return Object.fromEntries(Object.entries(value).map(([name, one]) => [name, redact(one)]));
    if (secrets.includes(value)) return REDACTED;
    return typeof value === 'string'
      ? mentions.reduce((text, one) => text.replaceAll(one, REDACTED), value)
      : value;
  };
}

function outputsOf(step: object): unknown[] {
  const { output, iterations } = membersOf(step);
  return [output, ...listOf(iterations).map((iteration) => membersOf(iteration).output)].flat();
}

function sensitiveMembers(step: object, outputs: readonly unknown[]) {
  const fields = listOf(membersOf(step).sensitiveOutputFields).map(textOf);
  return outputs
    .filter(isRecord)
    .flatMap((output) =>
      fields.filter((field) => Object.hasOwn(output, field)).map((field) => [output, field] as const),
    );
}

function leavesOf(value: unknown): unknown[] {
  if (typeof value === 'object' && value !== null) return Object.values(value).flatMap(leavesOf);
  return typeof value === 'number' || (typeof value === 'string' && value !== '') ? [value] : [];
}
