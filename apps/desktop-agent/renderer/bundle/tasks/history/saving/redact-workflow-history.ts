import { isRecord, listOf, membersOf, textOf } from '#shared/checks.ts';

const REDACTED = '[redacted]';

/** Takes out of the runs of automations, wherever they stand in the value, what their steps call sensitive. */
export function redactSensitiveWorkflowHistory(value: unknown): void {
  if (typeof value !== 'object' || value === null) return;
  if (isRecord(value)) {
    for (const run of listOf(value.stepRuns).filter(isRecord)) {
      const outputs = [run.output, ownMember(value.output, textOf(run.id))];
      for (const field of listOf(run.sensitiveOutputFields)) {
        for (const output of outputs) redact(output, textOf(field));
      }
    }
  }
  for (const member of Object.values(value)) redactSensitiveWorkflowHistory(member);
}

function redact(output: unknown, field: string): void {
  if (isRecord(output) && Object.hasOwn(output, field)) output[field] = REDACTED;
}

function ownMember(value: unknown, name: string): unknown {
  return isRecord(value) && Object.hasOwn(value, name) ? membersOf(value)[name] : undefined;
}
