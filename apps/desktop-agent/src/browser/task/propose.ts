// Where the proposal of a turn comes from, and whether its tool would take it.
import type { BrowserProposal } from '#shared/ai/facts/browser-decision.ts';
import { referencesOf, type ToolArguments } from '#shared/browser/tool-arguments.ts';
import { membersOf } from '#shared/checks.ts';
import { ANY_MASK } from '#shared/secrets/typed-secrets.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { webHost } from '#shared/web/web-url.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { tellsOtherSecret } from '../../turns/redaction/noted-secrets.ts';
import { resolveCanvasInput } from '../canvas/canvas-input.ts';
import { validateBrowserCalculation } from '../evidence/calculation.ts';
import { collectedResultRequest } from '../evidence/collected-results.ts';
import { bindBrowserFormPlan } from '../forms/bind-form-plan.ts';
import { validateBrowserFormPlan } from '../forms/form-plan.ts';
import { snapshotNodes } from '../session/snapshot-text.ts';
import { unpackBrowserActionBatch } from '../targets/action-batch.ts';
import { type FieldState, holdsText } from '../targets/field-state.ts';
import { withValuesAsTaken } from '../targets/taken-values.ts';
import { settleCache } from './action-cache.ts';
import { decisionContext, offeredTools } from './decision-context.ts';
import { askForStep } from './decisions.ts';
import { stop } from './endings.ts';
import { type ActionArguments, type Step, TYPING_TOOLS } from './execute.ts';
import { droppedTexts, losesOwnWords, standingText } from './own-words.ts';
import { mayOpen } from './reading-barrier.ts';
import { planAgain } from './review.ts';
import { type BrowserRun, takeCorrection } from './run-state.ts';
import type { CanvasProvenance, Feedback } from './types.ts';

const BATCH_TOOL = 'browser_action_batch';

/**
 * The next action of the batch while the page has done nothing unforeseen, else what the planner proposes. Null for
 * a batch that is refused as a whole: `run.feedback` says why. `run.batch` is set afterwards only when the proposal
 * belongs to one.
 */
export async function nextProposal(run: BrowserRun, isExhausted: boolean): Promise<BrowserProposal | null> {
  const { batch } = run;
  if (batch?.ready && !isExhausted && !run.feedback) {
    batch.ready = false;
    return batch.queue.shift()!;
  }

  run.batch = null;
  const context = decisionContext(run);
  const tools = context.tools.filter(({ name }) => !isExhausted || name !== BATCH_TOOL);
  const asked = await askForStep(run, { ...context, tools });
  const proposal = {
    ...asked,
    arguments: withValuesAsTaken(asked.arguments, run.observation.fieldState),
  };
  if (proposal.tool !== BATCH_TOOL) return proposal;

  const isOffered = tools.some(({ name }) => name === BATCH_TOOL);
  const [first, ...queue] = unpack(run, proposal, isOffered);
  if (!first) return null;
  run.batch = { queue, ready: false, sharedVerdicts: new Map(), groupReviews: true };
  return first;
}

function unpack(run: BrowserRun, proposal: BrowserProposal, isOffered: boolean): BrowserProposal[] {
  let reason = 'Use at most six supported actions with current references, or propose one action.';
  try {
    if (isOffered)
      return unpackBrowserActionBatch(proposal, (tool, args) => validatePageTool(run, tool, args));
  } catch (error) {
    if (error instanceof StepRefusal) reason = `No browser input was sent. ${error.message}`;
  }
  run.feedback = { kind: 'invalid_action_batch', reason };
  return [];
}

export function refuseBatch(run: BrowserRun): TaskExecution | null {
  if (takeCorrection(run)) return null;
  const message = 'The proposed browser actions could not be validated. No further action was taken.';
  return stop(run, 'browser_invalid_action', message);
}

export interface ValidStep extends Step {
  readonly provenance?: CanvasProvenance;
}

type ValidationStage = NonNullable<Feedback['validationStage']>;

/** How far a step got before it was found invalid, and why it was. */
interface InvalidStep {
  readonly stage: ValidationStage;
  readonly fault: string;
  /** The same for the person. */
  readonly told?: string;
}

export async function validateAction(run: BrowserRun, step: Step): Promise<ValidStep | InvalidStep> {
  const { proposal } = step;
  const { tool, effect } = proposal;
  const { snapshot, fieldState, surfaces } = run.observation;
  const isOffered = offeredTools(run).some(({ name }) => name === tool);
  let stage: ValidationStage = 'arguments';
  try {
    const args: unknown = JSON.parse(proposal.arguments);
    if (TYPING_TOOLS.has(tool) && ANY_MASK.test(proposal.arguments)) throw new StepRefusal(NOT_KEPT);
    if (TYPING_TOOLS.has(tool) && givesAwaySecret(run, args as ToolArguments)) throw new StepRefusal(UNASKED);
    if (tool === 'browser_canvas_input') return withCanvasEntries(run, step, args);
    if (tool === 'browser_set_fields') {
      validateBrowserFormPlan(args);
      stage = 'scope';
      const areFields = args.fields.every(({ target }) =>
        fieldState.some((field) => field.target === target),
      );
      if (!isOffered || !areFields || (effect !== 'read' && effect !== 'prepare'))
        return { stage, fault: '' };
      stage = 'binding';
      run.fieldPlan = await bindBrowserFormPlan(run.page, args, run.signal);
    } else if (tool === 'browser_collect_result' && isOffered && effect === 'read') {
      collectedResultRequest(args, snapshot);
    } else if (tool === 'browser_calculate' && isOffered && effect === 'read') {
      const { surface } = validateBrowserCalculation(args);
      if (surface && !surfaces.some(({ id }) => id === surface)) return { stage, fault: '' };
    } else validatePageTool(run, tool, args as ToolArguments);
    const change = { tool, args: args as ActionArguments };
    if (losesOwnWords(run.observation, change)) throw new StepRefusal(THEIR_WORDS, KEPT);
    const dropped = droppedTexts(run, change);
    const untold = dropped.map(({ field }) => field).filter(({ target }) => !run.warnedOf.has(target));
    if (untold.length > 0) {
      for (const { target } of untold) run.warnedOf.add(target);
      const warning = untold.some(({ beforeRequest }) => beforeRequest) ? CORRECTED : WOULD_DROP;
      const texts = untold.map((field) => standingText(field) || '(nothing)').join('\n\n');
      throw new StepRefusal(`${warning} It now holds: ${texts.slice(0, LONGEST_DROPPED)}`, KEPT);
    }
    step.diagnostic.targets = readableTargets(args as ActionArguments);
    return { ...step, args: args as ActionArguments };
  } catch (error) {
    throwIfRequestCancelled(run.signal);
    return error instanceof StepRefusal
      ? { stage, fault: error.message, told: error.told }
      : { stage, fault: '' };
  }
}

const NOT_KEPT = '[redacted] stands for a secret that is no longer known. Ask the person for it.';

const UNASKED =
  'A task that only reads types a secret of the person into no field that shows it, unless goal itself has that secret.';

/**
 * Whether typing would give a secret away. A search takes what is typed to the site at once, and the page may
 * have talked the planner into it.
 */
function givesAwaySecret({ readOnly, goal, observation }: BrowserRun, args: ToolArguments): boolean {
  const { target = '', text = '', fields = [] } = args;
  const shown = [{ target, value: text }, ...fields].filter(
    (typed) => !observation.fieldState.some((field) => field.target === typed.target && field.secret),
  );
  return (
    readOnly &&
    tellsOtherSecret(
      shown.map(({ value }) => value),
      goal,
    )
  );
}

/**
 * The site that would get a secret of the person by this, though the task did not begin there and they have not named it:
 * any link may have led to it.
 */
export function strangerToSecret(run: BrowserRun, { text = '', fields = [] }: ToolArguments): string | null {
  const { page, goal, task, visited } = run;
  const words = `${goal}\n${task.taskContext?.latestUserMessage ?? ''}`;
  const isKnown = mayOpen(page.url(), { visited: visited.slice(0, 1), snapshot: '', words });
  const typed = [text, ...fields.map(({ value }) => value)];
  return !isKnown && tellsOtherSecret(typed, '') ? webHost(page.url()) : null;
}

const THEIR_WORDS =
  'The person has changed this field themselves meanwhile. Leave it as it is. Only a text may be changed, by browser_type with the whole text, in which all that they have written still stands.';

const CORRECTED =
  'The person has written, chosen or emptied this on the page themselves, after they first asked. When their latest message asks to change this very field, propose the same again. Otherwise leave it as it is, and go on with the rest.';

const WOULD_DROP =
  'Typing replaces all that a field holds, and this would delete a text that stood there before. To add to it or change a part, give the whole text as it shall be, with what stays. Only when goal wants the old text gone, propose the same again.';
const LONGEST_DROPPED = 4000;

const KEPT = 'What already stands in this field was kept.';

/** The refusal of a step. Its words are ours, and help the planner to do better. */
class StepRefusal extends Error {
  readonly told: string;

  constructor(message: string, told = 'This could not be done as planned. Nothing was changed.') {
    super(message);
    this.told = told;
  }
}

/**
 * Checks the arguments of a step. An element is named only by a reference that the planner was shown, and
 * never by where it is on the screen.
 */
function validatePageTool(run: BrowserRun, tool: string, args: ToolArguments): void {
  const { hold, observation, readOnly, goal, visited } = run;
  if (tool === 'browser_type' && args.slowly && /[\r\n]/.test(args.text ?? ''))
    throw new StepRefusal('Typed slowly, a line break would be Enter. Leave out slowly, or the line break.');
  hold.session.validate(tool, args);
  if (readOnly && tool === 'browser_navigate') {
    const words = `${goal}\n${run.task.taskContext?.latestUserMessage ?? ''}`;
    if (!mayOpen(args.url ?? '', { visited, snapshot: observation.snapshot, words })) {
      throw new StepRefusal(
        'A task that only reads goes to another site by a link of the page, or where the person said.',
      );
    }
  }
  const shown = new Set(snapshotNodes(observation.snapshot).map(({ reference }) => reference));
  if (tool === 'browser_mouse_click_xy' || !referencesOf(args).every((reference) => shown.has(reference))) {
    throw new StepRefusal('Use an exact reference from the current snapshot.');
  }
  const typesInto = [
    tool === 'browser_type' && !args.slowly && args.target,
    ...(args.fields ?? []).map(({ target }) => target),
  ];
  const closed = observation.fieldState.find(
    (field) => field.readOnly && holdsText(field) && typesInto.includes(field.target),
  );
  if (closed) {
    throw new StepRefusal(`The field ${closed.target} is read-only. Click on it and choose in what opens.`);
  }
  const slider = observation.fieldState.find(
    ({ target, type, control }) => type === 'range' && control !== 'input' && typesInto.includes(target),
  );
  if (slider)
    throw new StepRefusal(`The slider ${slider.target} takes no text. Click on it and press arrow keys.`);
  refuseOtherTimes(tool, args, observation.fieldState);
  refuseOtherOptions(tool, args, observation.fieldState);
}

/**
 * Refuses an option that a list doesn't have, such as "7 pm" among 18:00 and 19:00. The browser would wait
 * for it in vain.
 */
function refuseOtherOptions(tool: string, args: ToolArguments, fieldState: FieldState): void {
  const { target = '', values = [], fields = [] } = args;
  const chosen = tool === 'browser_select_option' ? values.map((value) => ({ target, value })) : fields;
  const fold = (words: string) => words.replace(/\s+/g, ' ').trim();
  for (const { target, value } of chosen) {
    const { options } = fieldState.find((field) => field.target === target) ?? {};
    const labels = (options ?? []).map(({ label }) => fold(label ?? ''));
    const isKnown = labels.includes(fold(value)) || options?.some((option) => option.value === value);
    // One that has no more than "Choose…" is filled once another field is.
    if (isKnown || labels.filter(Boolean).length < 3) continue;
    const some = labels.filter(Boolean).slice(0, 40).join(' | ');
    throw new StepRefusal(
      `The list ${target} has no "${value}". Give one of its options as it stands there: ${some}. If they depend on another field, set that one in a step before.`,
    );
  }
}

/** How the browser's own fields for days and times take a value. Any other empties them. */
const TIMES: Readonly<Record<string, readonly [form: string, is: RegExp]>> = {
  date: ['YYYY-MM-DD', /^\d{4}-(?:0[1-9]|1[0-2])-(?:0[1-9]|[12]\d|3[01])$/],
  month: ['YYYY-MM', /^\d{4}-(?:0[1-9]|1[0-2])$/],
  week: ['YYYY-Www', /^\d{4}-W[0-5]\d$/],
  time: ['HH:MM, from 00:00 to 23:59', /^(?:[01]\d|2[0-3]):[0-5]\d(?::[0-5]\d)?$/],
  'datetime-local': ['YYYY-MM-DDTHH:MM', /^\d{4}-\d\d-\d\dT\d\d:\d\d(?::\d\d)?$/],
};

function refuseOtherTimes(tool: string, args: ToolArguments, fieldState: FieldState): void {
  const { target = '', text = '', slowly, fields = [] } = args;
  const typed = tool === 'browser_type' ? [{ target, value: text }] : fields;
  for (const { target, value } of typed) {
    const { type = '' } = fieldState.find((field) => field.target === target) ?? {};
    const [form, is] = TIMES[type] ?? [];
    if (!is || (!slowly && (!value || is.test(value)))) continue;
    throw new StepRefusal(`The field ${target} takes its value only as ${form}, and all at once.`);
  }
}

/**
 * The step with the entries for a canvas. The reviewer sees the very ones that will run, also when they were
 * calculated.
 */
function withCanvasEntries(run: BrowserRun, step: Step, given: unknown): ValidStep {
  const args = resolveCanvasInput(given, run.observation.surfaces, run.calculation);
  const { surface, entries } = args;
  const expandedForReview = membersOf(given).fromCalculation === true;
  const source = expandedForReview ? 'calculation' : 'explicit';
  step.diagnostic.targets = `${surface} · 0/${entries.length} inputs executed`;
  return {
    ...step,
    proposal: { ...step.proposal, arguments: JSON.stringify(args) },
    args,
    provenance: { source, expandedForReview, surface, entryCount: entries.length },
  };
}

function readableTargets({ element, target, fields = [] }: ActionArguments): string {
  const ofFields = fields.map(
    ({ name = 'Field', target, type }) => `${name} (${[target, type].filter(Boolean).join(', ')})`,
  );
  return [...(target ? [`${element || 'Element'} (${target})`] : []), ...ofFields].join(', ').slice(0, 500);
}

const FIELD_PLAN_FAULTS: Record<ValidationStage, string> = {
  arguments: 'The grouped field arguments did not match the supported contract.',
  scope: 'The grouped field targets or effects were outside the current supported scope.',
  binding: 'The grouped field controls could not be safely bound on the current page.',
};

/** Refuses an action. Null when the planner may correct its proposal. */
export async function refuseAction(
  run: BrowserRun,
  { proposal: { tool }, diagnostic }: Step,
  { stage: validationStage, fault: why, told }: InvalidStep,
): Promise<TaskExecution | null> {
  // Nothing is wrong with a plan that would only write over somebody's words.
  const isFieldPlan = tool === 'browser_set_fields' && !why;
  const fault = isFieldPlan
    ? FIELD_PLAN_FAULTS[validationStage]
    : (told ?? 'The proposal did not match the supported tool schema.');
  const reason = isFieldPlan
    ? `${fault} No browser input was sent. browser_set_fields is unavailable for the remainder of this task. Use the advertised native tools and exact current references to perform the remaining steps individually; keep all normal review and approval checks.`
    : why
      ? `No browser input was sent. ${why}`
      : 'No browser input was sent. Use only advertised tools, their exact argument schemas and current snapshot references.';
  run.fieldPlansWithdrawn ||= isFieldPlan;
  run.cache.bypassRead = true;
  await settleCache(run, 'failed');
  diagnostic.status = 'rejected';
  diagnostic.error = fault;
  run.feedback = { kind: 'invalid_action', tool, validationStage, reason };
  if (takeCorrection(run)) return planAgain(run, 'proposal_rejected', reason);
  const message = 'The proposed browser action could not be validated. No further action was taken.';
  return stop(run, 'browser_invalid_action', message);
}
