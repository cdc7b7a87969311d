import { redactRunInPlace } from '#shared/workflows/redaction.ts';

/** Takes out of the runs of automations, wherever they stand in the value, what their steps call sensitive. */
export function redactSensitiveWorkflowHistory(value: unknown): void {
  if (typeof value !== 'object' || value === null) return;
  redactRunInPlace(value);
  for (const member of Object.values(value)) redactSensitiveWorkflowHistory(member);
}
