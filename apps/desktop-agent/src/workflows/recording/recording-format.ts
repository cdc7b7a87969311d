// The one stored form of a recording. Whoever uses a recording sanitises it first, so that one stored under older
// rules is read under the current ones.
import type { ReplyData } from '#shared/ai/replies/replies.ts';
import { isSecretFieldName } from '#shared/browser/sensitive-fields.ts';
import { isFinalRecordedAction, sanitizeRecordedControl } from '#shared/catalog/recorded-control.ts';
import {
  type EveryMember,
  isOneOf,
  isRecord,
  listOf,
  membersOf,
  textOf,
  type Unread,
  type UnreadMembers,
  withoutAbsent,
} from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import type { RiskLevel } from '#shared/risk-levels.ts';
import { removeSecretParameters } from '#shared/secrets/secret-parameters.ts';
import { maskMessage } from '#shared/secrets/typed-secrets.ts';
import type { RecordedWorkflowFacts } from '#shared/skills/browser-skill-facts.ts';
import { oneLine } from '#shared/text/one-line.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import { mayBeCardNumber } from '#shared/workflows/card-like-number.ts';
import type { WorkflowDefinition } from '#shared/workflows/definition.ts';
import {
  HELD_KEYS,
  LONGEST_RECORDED_TEXT,
  RECORDED_ACTIONS,
  type RecordedScope,
  type RecordedStep,
  type RecordedTarget,
  type WorkflowRecording,
} from '#shared/workflows/recording.ts';
import type { TextChange } from '#shared/workflows/text-change.ts';
import type { TextFormat } from '#shared/workflows/text-formats.in-page.ts';

const MOST_STEPS = 200;
/** The longest phrase of a step, in the facts for the AI. */
const LONGEST_PHRASE = 240;

/** As pages, models and files tell a step. */
type GivenStep = UnreadMembers<RecordedStep>;

export type StoredRecording = WorkflowRecording & { readonly risk: RiskLevel };

/** Makes the stored form of any recording. It never fails: what is malformed or sensitive is dropped. */
export function sanitizeRecording(value: unknown): StoredRecording {
  const recording = membersOf(value as Unread<StoredRecording>);
  const raw = listOf(recording.steps).map(membersOf);
  const startUrl = webAddress(recording.startUrl) ?? '';
  const steps = raw.slice(0, MOST_STEPS).flatMap((step) => {
    const { tab } = step;
    const clean = sanitizeStep(step);
    return clean ? { ...clean, ...(Number.isInteger(tab) && { tab: Number(tab) }) } : [];
  });
  if (startUrl && steps[0]?.url !== startUrl) steps.unshift({ action: 'goto', url: startUrl });

  return withoutAbsent({
    version: steps.some(({ scope }) => scope) ? 3 : steps.some(({ selectors }) => selectors) ? 2 : 1,
    startUrl,
    endUrl: webAddress(recording.endUrl),
    risk: riskOf(raw),
    requiresRerecord: recording.requiresRerecord === true || undefined,
    leavesOutSecrets: recording.leavesOutSecrets === true || raw.some(typesSecret) || undefined,
    steps,
  });
}

export function hasRecordedSteps({ recording }: Pick<WorkflowDefinition, 'recording'>): boolean {
  return sanitizeRecording(recording).steps.length > 0;
}

/** The risk of a recording. Also a step that is dropped counts. */
function riskOf(steps: readonly GivenStep[]): RiskLevel {
  if (steps.some((step) => step.action === 'drag' || isFinalRecordedAction(step))) return 'state_change';
  return steps.some(({ action }) => isOneOf(action, ['fill', 'select', 'check']))
    ? 'form_fill'
    : 'navigation';
}

const typesSecret = (step: GivenStep) =>
  step.action === 'fill' && (step.sensitive === true || isSensitiveRecordedStep(step));

function sanitizeStep(step: GivenStep): RecordedStep | null {
  const { action } = step;
  if (!isOneOf(action, RECORDED_ACTIONS) || step.sensitive === true || isSensitiveRecordedStep(step))
    return null;
  if (action === 'goto') {
    const url = webAddress(step.url);
    return url ? { action, url } : null;
  }
  const target = sanitizeTarget(step);
  if (!target || (action === 'press' && isWithinParts(target, step.key))) return null;
  if (action === 'drag') return sanitizeDrag(step, target);
  const values = listOf(step.values).map((one) => cut(one, 2000));
  const options = listOf(step.options).map((one) => oneLine(one, 2000));
  const held = HELD_KEYS.filter((key) => listOf(step.held).includes(key));
  const formats = Array.isArray(step.formats) ? step.formats.flatMap(sanitizeFormat) : undefined;
  return {
    action,
    ...target,
    ...withoutAbsent({
      position: action === 'click' ? (gripPosition(step.position) ?? undefined) : undefined,
      value: isOneOf(action, ['fill', 'select'])
        ? textOf(step.value).slice(0, LONGEST_RECORDED_TEXT)
        : undefined,
      change: action === 'fill' ? sanitizeChange(step.change, textOf(step.value)) : undefined,
      values: action === 'select' && values.length > 1 ? values : undefined,
      options: action === 'select' && options.length > 0 ? options : undefined,
      formats: action === 'fill' ? formats : undefined,
      checked:
        action === 'check' || (isOneOf(action, ['click', 'press']) && typeof step.checked === 'boolean')
          ? Boolean(step.checked)
          : undefined,
      key: action === 'press' ? pressedKey(step.key) : undefined,
      twice: action === 'click' && step.twice === true ? true : undefined,
      held: isOneOf(action, ['click', 'check']) && held.length > 0 ? held : undefined,
      nextLine: action === 'press' && step.nextLine === true ? true : undefined,
      leaves: action === 'press' && step.leaves === true ? true : undefined,
    } satisfies EveryMember<Omit<RecordedStep, Exclude<keyof RecordedTarget, 'position'> | OfOthers>>),
  };
}

/** Members of other steps, the tab that the recording adds, and what only the recorder knows. */
type OfOthers =
  | 'action'
  | 'url'
  | 'destination'
  | 'tab'
  | 'sensitive'
  | 'recordedAt'
  | 'was'
  | 'emptied'
  | 'refused'
  | 'suggested'
  | 'unfolds'
  | 'withinPage';

/**
 * Whether a key only moves within a field for a time or date. What it does there depends on which part of
 * that has the keyboard, and no page can tell that. What came of it has a step of its own.
 */
const isWithinParts = ({ control }: RecordedTarget, key: unknown) =>
  /^(date|datetime-local|month|time|week)$/.test(control?.inputType ?? '') &&
  /^((\w+\+)*(Tab|Arrow\w+|Space|Backspace|Delete)| )$/.test(textOf(key));

/**
 * The name of a pressed key. That of the space bar is a blank, which trimming would turn into the default
 * key, Enter.
 */
const pressedKey = (key: unknown) => (key === ' ' ? 'Space' : cut(key, 40));

function sanitizeChange(value: unknown, text: string): TextChange | undefined {
  const { start, end, replaced } = membersOf(value as Unread<TextChange>);
  const isCount = (one: unknown): one is number => Number.isInteger(one) && Number(one) >= 0;
  const isWithin = isCount(start) && isCount(end) && isCount(replaced) && start + end <= text.length;
  return isWithin && replaced <= LONGEST_RECORDED_TEXT ? { start, end, replaced } : undefined;
}

function sanitizeFormat(value: unknown): TextFormat[] {
  const { as, from, to } = membersOf(value as Unread<TextFormat>);
  return Number.isInteger(from) && Number.isInteger(to)
    ? [{ as: cut(as, 20), from: Number(from), to: Number(to) }]
    : [];
}

function sanitizeTarget(target: GivenStep): RecordedTarget | null {
  const selectors = cleanSelectors(allSelectors(target));
  const role = cut(target.role, 40);
  const label = oneLine(target.label, 160);
  if (selectors.length === 0 && !(role && label)) return null;
  return withoutAbsent({
    selector: selectors[0],
    selectors: Array.isArray(target.selectors) && selectors.length > 0 ? selectors : undefined,
    pageUrl: webAddress(target.pageUrl),
    frame: cut(target.frame, 500) || undefined,
    role: role || undefined,
    label: label || undefined,
    scope: sanitizeRecordedScope(target.scope) ?? undefined,
    beside: sanitizeBeside(target.beside),
    control: sanitizeRecordedControl(target.control) ?? undefined,
  } satisfies EveryMember<Omit<RecordedTarget, 'position'>>);
}

function sanitizeDrag(step: GivenStep, source: RecordedTarget): RecordedStep | null {
  const end = membersOf(step.destination as Unread<RecordedStep> | undefined);
  const isSensitive = end.sensitive === true || isSensitiveRecordedStep({ ...end, action: 'fill' });
  const destination = isSensitive ? null : sanitizeTarget(end);
  if (!destination) return null;
  if (source.pageUrl && destination.pageUrl && source.pageUrl !== destination.pageUrl) return null;
  if (!step.position && !end.position) return { action: 'drag', ...source, destination };

  const [from, to] = [gripPosition(step.position), gripPosition(end.position)];
  if (!from || !to) return null;
  return { action: 'drag', ...source, destination: { ...destination, position: to }, position: from };
}

/** A place inside an element, in fractions of its size; null for anything else. */
export function gripPosition(value: unknown): RecordedTarget['position'] | null {
  const { x, y } = membersOf(value);
  const isFraction = (part: unknown): part is number => typeof part === 'number' && part >= 0 && part < 1;
  return isFraction(x) && isFraction(y) ? { x, y } : null;
}

export function sanitizeRecordedScope(value: unknown): RecordedScope | null {
  if (!isRecord(value)) return null;
  const selectors = cleanSelectors(listOf(value.selectors));
  const role = cut(value.role, 40);
  const label = oneLine(value.label, 240);
  if (selectors.length === 0 && !(role && label)) return null;
  return { ...(selectors.length > 0 && { selectors }), ...(role && { role }), ...(label && { label }) };
}

function sanitizeBeside(value: unknown): RecordedTarget['beside'] {
  const { place, among, alone, ...texts } = membersOf(value);
  const [look, words] = [oneLine(texts.look, 240), oneLine(texts.words, 240)];
  if (!words) return undefined;
  const position = { place: Number(place) || 0, among: Number(among) || 1 };
  return { look, words, ...position, ...(alone === true && { alone }) };
}

/** Whether a step puts something into a field for secrets, or a secret into any field. */
export function isSensitiveRecordedStep(step: GivenStep | RecordedStep): boolean {
  if (!isOneOf(step.action, ['fill', 'drag'])) return false;
  const { autocomplete, inputType } = membersOf(step.control);
  // Many lists with a search ask for a new password there, only to keep the browser's suggestions away.
  const isList = step.role === 'combobox';
  const purpose = isList ? textOf(autocomplete).replace(/\bnew-password\b/i, '') : autocomplete;
  return (
    inputType === 'password' ||
    /(^|\s)cc-/i.test(textOf(autocomplete)) ||
    [...allSelectors(step), step.label, purpose].some((name) => isSecretFieldName(textOf(name))) ||
    mayBeCardNumber(textOf(step.value), textOf(step.label)) ||
    maskMessage(textOf(step.value)) !== textOf(step.value)
  );
}

const allSelectors = ({ selectors, selector }: Pick<GivenStep, 'selectors' | 'selector'>) => [
  ...listOf(selectors),
  selector,
];
const cut = (value: unknown, longest: number) => textOf(value).trim().slice(0, longest);
/** An address without a login, and without what makes whoever opens it signed in. */
function webAddress(value: unknown): string | undefined {
  const url = parseWebUrl(value);
  if (!url) return undefined;
  removeSecretParameters(url, { toReturn: true });
  return Object.assign(url, { username: '', password: '' }).href;
}

function cleanSelectors(selectors: readonly unknown[]): string[] {
  return [...new Set(selectors.map((selector) => cut(selector, 500)).filter(Boolean))].slice(0, 10);
}

export const REUSED_RESULT =
  'This recording reused a result that was already present on the page and did not capture the action that created it. Record it again from a clean starting state and include the missing action.';

const NOT_FOUND_AGAIN =
  'Something that you pressed, typed or chose could not be kept: nothing on the page tells it apart from others, it was too long, or there were too many steps. Record it again without that, and do it yourself after each run.';

/**
 * Whether a replay would leave out something that was done. What is left out as a secret is meant to be, and so are keys
 * that only move within a field.
 */
function losesStep(value: unknown): boolean {
  const steps = listOf(membersOf(value as Unread<StoredRecording>).steps).map(membersOf);
  const isSecret = (step: GivenStep) => step.sensitive === true || isSensitiveRecordedStep(step);
  return steps.some((step, place) => {
    const end = membersOf(step.destination as Unread<RecordedStep> | undefined);
    if (!isOneOf(step.action, RECORDED_ACTIONS) || step.action === 'goto') return false;
    if (isSecret(step) || (step.action === 'drag' && isSecret({ ...end, action: 'fill' }))) return false;
    const isKept = step.action === 'press' ? sanitizeTarget(step) : sanitizeStep(step);
    return place >= MOST_STEPS || textOf(step.value).length > LONGEST_RECORDED_TEXT || !isKept;
  });
}

/** The recording to store. Throws what the user has to do instead, going by the AI's analysis where there is one. */
export function assertRecordingCanBeSaved(
  value: unknown,
  analysis: ReplyData<'analyzeRecordedWorkflowWithAI'> = {},
): StoredRecording {
  const { requiresRerecord, ...recording } = sanitizeRecording(value);
  const refuse = (code: string, message: string) => codedError(code, message, { retryable: false });
  if (recording.steps.length === 0) {
    throw refuse(
      'WORKFLOW_RECORDING_EMPTY',
      'Perform at least one action on the page before saving this workflow.',
    );
  }
  if (losesStep(value)) throw refuse('WORKFLOW_RERECORD_REQUIRED', NOT_FOUND_AGAIN);
  if (analysis.recording_complete === false || oneLine(analysis.reason).startsWith('RECORDING_INCOMPLETE:')) {
    const missing = oneLine(analysis.missing_prerequisite, 240);
    const advice = missing
      ? `Missing: ${missing.replace(/\.?$/, '.')}`
      : 'Record it again and include the missing action.';
    throw refuse(
      'WORKFLOW_RERECORD_REQUIRED',
      `This recording does not include every action needed to create the requested result from a clean starting state. ${advice}`,
    );
  }
  if (requiresRerecord && analysis.recording_complete !== true) {
    throw refuse('WORKFLOW_RERECORD_REQUIRED', REUSED_RESULT);
  }
  return recording;
}

/**
 * What Enter did in a field with several lines. In a chat it sent the text. Where it only began a new line, the person
 * went on with the same text, or in the next paragraph while this one stayed as it was.
 */
export function enterInText(steps: readonly RecordedStep[], place: number): 'sent' | 'new line' | null {
  const { action, key = 'Enter', selector, frame, control, nextLine } = steps[place] ?? {};
  if (action !== 'press' || !/^((Control|Meta)\+)?Enter$/.test(key) || control?.tag === 'input') return null;
  const isOfField = (step: RecordedStep) =>
    step.action === 'fill' && step.selector === selector && step.frame === frame;
  const typed = steps.slice(0, place).findLast(isOfField)?.value?.trim();
  if (!typed) return null;
  const next =
    steps
      .slice(place + 1)
      .find(isOfField)
      ?.value?.trim() ?? '';
  const goesOn = nextLine || next.startsWith(typed) || hasLineWithin(typed, next);
  return key === 'Enter' && goesOn ? 'new line' : 'sent';
}

/** Whether the text stands there still, with a line put into it. */
function hasLineWithin(text: string, now: string): boolean {
  const letters = (some: string) => some.replace(/\s/g, '');
  const whole = letters(text);
  return [...now.matchAll(/\n+/g)].some(({ index }) => {
    const above = letters(now.slice(0, index));
    return whole.startsWith(above) && letters(now.slice(index)).endsWith(whole.slice(above.length));
  });
}

/**
 * The first steps of a recording: those that may run without the user's approval. The AI can only lower their number:
 * what is known to send something is never among them.
 */
export function recordingBeforeApproval(
  value: unknown,
  safeStepCount: unknown,
  risk: RiskLevel,
): StoredRecording {
  const recording = sanitizeRecording(value);
  const sending = recording.steps.findIndex(
    (step, place, all) => isFinalRecordedAction(step) || enterInText(all, place) === 'sent',
  );
  const most = sending < 0 ? recording.steps.length : sending;
  const safe = Math.min(most, Math.max(0, Math.floor(Number(safeStepCount)) || 0));
  const steps = recording.steps.slice(0, beforeLeftField(recording.steps, safe));
  if (steps.length === recording.steps.length) return { ...recording, risk };
  const lastPage = steps.map(({ pageUrl, url }) => pageUrl || url).findLast(Boolean);
  return { ...recording, risk, steps, endUrl: lastPage ?? recording.startUrl };
}

/** What a control is called: many fields have no label, and only say in themselves what belongs there. */
export function controlName({ label, selectors = [] }: RecordedTarget): string | undefined {
  const hints = selectors.map((one) => /\[(?:placeholder|title)="([^"\\]+)"\]$/.exec(one)?.[1]);
  return label || hints.find(Boolean);
}

/** A step for the user: by its control's name, else by what stands beside it. */
export function stepName(step: RecordedStep): string {
  const { action, key, beside, scope } = step;
  const name = controlName(step) || beside?.words || scope?.label;
  if (name) return `“${oneLine(name, 160)}”`;
  if (action === 'press') return `pressing ${key || 'Enter'}`;
  return action === 'fill' ? 'a field without a name' : `a ${action} without a name`;
}

/** What a step does, for the user: a field in which Enter is missing is filled in. */
export function deedName(step: RecordedStep): string {
  const name = stepName(step);
  const isInField =
    step.action === 'press' && name.startsWith('“') && !isOneOf(step.control?.tag, ['button', 'a']);
  return isInField ? `pressing ${step.key || 'Enter'} in ${name}` : name;
}

/**
 * Where Enter belongs in the steps. What is typed into a field that saves itself is sent as soon as the
 * person turns elsewhere, without it.
 */
function beforeLeftField(steps: readonly RecordedStep[], end: number): number {
  const held = steps[end];
  if (!held?.leaves) return end;
  const isOther = ({ selector, frame }: RecordedStep) => selector !== held.selector || frame !== held.frame;
  return steps.slice(0, end).findLastIndex(isOther) + 1;
}

type Named = Pick<WorkflowDefinition, 'originalQuery' | 'command' | 'name' | 'recording'>;

/** What a replay of the workflow is meant to bring about. */
export function recordedWorkflowOutcomeGoal({ originalQuery, command, name }: Named): string {
  return oneLine(originalQuery || command || name || 'Saved browser workflow', 500);
}

/** What the AI learns of a recording when it verifies or mends a replay: no selector, and nothing that was typed. */
export function recordedWorkflowFacts(
  workflow: Named,
  recording: unknown = workflow.recording,
  criteria?: unknown,
): RecordedWorkflowFacts {
  const { steps, risk } = sanitizeRecording(recording);
  const phrase = ({ action, label, role, control, beside }: RecordedStep) => {
    const named = label ? `“${label}”` : role || control?.tag || control?.inputType || 'control';
    return oneLine(`${action} ${named}${beside ? ` beside “${beside.words}”` : ''}`, LONGEST_PHRASE);
  };
  return {
    requestedOutcome: recordedWorkflowOutcomeGoal(workflow),
    steps: steps
      .filter((step) => step.action !== 'goto' && !isFinalRecordedAction(step))
      .slice(0, 40)
      .map(phrase),
    reviewRequired: risk === 'state_change',
    ...(criteria ? { successCriteria: textOf(criteria).slice(0, 1200) } : {}),
  };
}
