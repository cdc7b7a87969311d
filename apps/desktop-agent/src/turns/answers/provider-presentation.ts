import {
  isRecord,
  type JsonRecord,
  membersOf,
  textOf,
  type Unread,
  type UnreadMembers,
} from '#shared/checks.ts';
import { sanitizeNextActions } from '#shared/tasks/next-actions.ts';
import { readStepOutput, type ShownResult } from '#shared/tasks/step-output.ts';
import type { TaskPlan } from '#shared/tasks/task-plan.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { parseSecureUrl } from '#shared/web/web-url.ts';

export type ProviderPresentation = Required<Omit<ShownResult, 'message'>>;

export interface TaskPlanPresentation extends Partial<Omit<ProviderPresentation, 'url'>> {
  message: string;
  url?: string;
}

export function retainedProviderPresentation(execution: unknown): ProviderPresentation | null {
  const { source, ok, evidence, url, nextActions } = membersOf(execution as Unread<TaskExecution>);
  const isVerified = ok === true && membersOf(evidence).verified === true;
  if (source !== 'connected_provider' || !isVerified) return null;
  return { source, url: linkableUrl(url), nextActions: sanitizeNextActions(nextActions) };
}

/** The last words of a task of several steps, and the result that a follow-up would go on with. */
export function completedTaskPlanPresentation(
  { steps }: Pick<TaskPlan, 'steps'>,
  outputs: JsonRecord,
  finalAnswer: unknown,
): TaskPlanPresentation {
  const outputsOf = (chosen: TaskPlan['steps']) => chosen.map(({ id }) => outputs[id]).filter(Boolean);
  const lastOutputs = outputsOf(lastSteps(steps));
  const found = [textsOf(lastOutputs), ...remarksIn(outputs)].filter(Boolean).join('\n\n');
  const message =
    textOf(readStepOutput(finalAnswer).message) ||
    found ||
    `Completed all ${steps.length} planned steps with verified results.`;

  const written = outputsOf(steps.filter(({ approvalRequired }) => approvalRequired));
  const target = onlyProviderResult(lastOutputs) ?? onlyProviderResult(written);
  if (!target) return { message };
  const url = linkableUrl(target.url);
  return {
    message: url && !message.includes(url) ? `${message}\n\n[Open result](<${url}>)` : message,
    source: 'connected_provider',
    ...(url && { url }),
    nextActions: sanitizeNextActions(target.nextActions),
  };
}

/** What a task that stops has found out and done for the user, as far as they have not been told yet. */
export function foundText({ steps }: Pick<TaskPlan, 'steps'>, outputs: JsonRecord): string {
  return [textsOf(foundBy(steps).map(({ id }) => outputs[id])), ...remarksIn(outputs)]
    .filter(Boolean)
    .join('\n\n');
}

/** What the person has to know of texts that went into a file or a mail. */
const remarksIn = (outputs: JsonRecord) =>
  new Set(Object.values(outputs).flatMap((output) => textOf(readStepOutput(output).remark) || []));

/** What belongs beside the button of a step, also if it was told of an earlier form of that step with the same text. */
export function remarksBeside(step: JsonRecord, outputs: JsonRecord): ReadonlySet<string> {
  // The description also has what was given up for another text.
  const { description: _, ...values } = step;
  const goesIn = (text: string) => Object.values(values).some((value) => textOf(value).includes(text));
  const told = Object.values(outputs).flatMap((output) => {
    const { toldRemark, answer, message } = readStepOutput(output);
    const text = textOf(answer || message);
    return text && goesIn(text) ? textOf(toldRemark) || [] : [];
  });
  return new Set([...remarksIn(outputs), ...told]);
}

/** The outputs once their `foundText` was told, with the picture. */
export function withFoundTold({ steps }: Pick<TaskPlan, 'steps'>, outputs: JsonRecord): JsonRecord {
  const found = foundBy(steps).map(({ id }) => id);
  const told = Object.entries(outputs).map(([id, output]) => {
    if (!isRecord(output)) return [id, output];
    const { generatedImage: _shown, remark, ...rest } = output;
    return [
      id,
      { ...rest, ...(textOf(remark) && { toldRemark: remark }), ...(found.includes(id) && { isTold: true }) },
    ];
  });
  return Object.fromEntries(told);
}

/**
 * The steps whose results are told. What was approved is told even where other steps work with it: nothing
 * else says that it was done.
 */
function foundBy(steps: TaskPlan['steps']): TaskPlan['steps'] {
  const last = lastSteps(steps);
  return steps.filter((step) => step.approvalRequired || last.includes(step));
}

/** The steps whose results no other step was to work with. */
function lastSteps(steps: TaskPlan['steps']): TaskPlan['steps'] {
  const needed = new Set(steps.flatMap(({ dependsOn }) => dependsOn));
  return steps.filter(({ id }) => !needed.has(id));
}

const textsOf = (outputs: readonly unknown[]) => outputs.map(outputText).filter(Boolean).join('\n\n');

function outputText(output: unknown): string {
  if (typeof output === 'string') return output;
  const { resultPresentation, answer, message, isTold } = readStepOutput(output);
  if (isTold) return '';
  return textOf(membersOf(resultPresentation).message || answer || message);
}

/** The result that "it" means in a follow-up: the only one of a connected app, and of several none. */
function onlyProviderResult(outputs: readonly unknown[]): UnreadMembers<ShownResult> | null {
  const results = outputs
    .map((output) => membersOf(readStepOutput(output).resultPresentation))
    .filter(({ source }) => source === 'connected_provider');
  return results.length === 1 ? (results[0] ?? null) : null;
}

/** The address in the form in which it may stand between angle brackets. */
function linkableUrl(value: unknown): string | null {
  return parseSecureUrl(value)?.href.replaceAll('<', '%3C').replaceAll('>', '%3E') ?? null;
}
