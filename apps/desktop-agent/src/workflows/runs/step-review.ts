// What the user reads of a step before they approve it.
import { isRecord, type JsonRecord, membersOf } from '#shared/checks.ts';
import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import type { SkillInputs } from '#shared/skills/skill-values.ts';
import type { ReviewRow, WorkflowRun, WorkflowStep } from '#shared/workflows/contract.ts';
import { inputLabel } from '#shared/workflows/input-labels.ts';
import { boundStepIds, resolveBindings, resolveStepInputs } from './bindings.ts';
import { postStatus, preparedPost } from './prepared-post.ts';
import { stepRunOf } from './run-record.ts';

/** Whether all that the step will send is known: a step that uses the output of another is shown once that has run. */
export function isKnownWhole(run: WorkflowRun, step: WorkflowStep): boolean {
  const open = run.stepRuns.filter(({ status }) => status !== 'completed' && status !== 'skipped');
  return !boundStepIds(step).some((id) => open.some((stepRun) => stepRun.id === id));
}

/** What the step does, and with which values; for an invitation that was prepared, exactly that. */
export function stepReview(run: WorkflowRun, step: WorkflowStep, skill: SkillManifest): ReviewRow[] {
  const { approvalPreparation, iterations, sender } = stepRunOf(run, step.id);
  const action = { label: 'Action', value: skill.name };
  if (approvalPreparation) return [action, ...approvalPreparation.review];
  const from = sender ? [{ label: 'From', value: sender }] : [];
  const items = step.forEach ? resolveBindings(step.forEach, run) : undefined;
  if (!Array.isArray(items)) {
    const inputs = resolveStepInputs(step, skill, run);
    return [action, ...from, ...(postRows(run, step, inputs) ?? inputRows(skill, inputs))];
  }
  const isDone = (at: number) =>
    iterations.some(({ index, status }) => index === at && status === 'completed');
  return items.flatMap((item, index) =>
    isDone(index)
      ? []
      : [
          { label: 'Action', value: `${skill.name} (${index + 1} of ${items.length})` },
          ...from,
          ...inputRows(skill, resolveStepInputs(step, skill, run, { item, index })),
        ],
  );
}

function postRows(run: WorkflowRun, step: WorkflowStep, inputs: SkillInputs): ReviewRow[] | null {
  const { post } = preparedPost(run, step) ?? {};
  if (!post) return null;
  const status = postStatus(inputs, post);
  const statusInWords = status === 'publish' ? 'Public' : status === 'draft' ? 'Draft' : inWords(status);
  return [
    { label: 'Blog', value: inWords(post.destination) },
    { label: 'Status', value: statusInWords },
    { label: 'Title', value: inWords(post.title) },
    { label: 'Text', value: inWords(post.body) },
  ];
}

function inputRows({ inputSchema }: SkillManifest, inputs: JsonRecord): ReviewRow[] {
  const properties = membersOf(membersOf(inputSchema).properties);
  // In the order of the skill's own form, then whatever else the step hands over.
  const names = new Set([...Object.keys(properties), ...Object.keys(inputs)]);
  return [...names].flatMap((name) =>
    inputs[name] === undefined
      ? []
      : [{ label: inputLabel(name, properties[name]), value: inWords(inputs[name]) }],
  );
}

/** A moment, as programs write it. Without an offset it is a time of the day wherever the step happens. */
const MOMENT = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?(Z|[+-]\d{2}:\d{2})?$/;
const format = new Intl.DateTimeFormat('en', {
  year: 'numeric',
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
  timeZoneName: 'short',
});
const formatTimeOfDay = new Intl.DateTimeFormat('en', {
  dateStyle: 'medium',
  timeStyle: 'short',
  timeZone: 'UTC',
});

function momentInWords(text: string): string {
  const hasOffset = MOMENT.exec(text)?.[1] !== undefined;
  const time = Date.parse(hasOffset ? text : `${text}Z`);
  return time ? (hasOffset ? format : formatTimeOfDay).format(time) : text;
}

function inWords(value: unknown): string {
  if (typeof value === 'boolean') return value ? 'Yes' : 'No';
  if (typeof value === 'string' && MOMENT.test(value)) return momentInWords(value);
  const isList = Array.isArray(value) && !value.some((item) => Array.isArray(item) || isRecord(item));
  const text = isList ? value.join(', ') : typeof value === 'object' ? JSON.stringify(value) : String(value);
  return text.trim() && value !== null ? text : '(empty)';
}
