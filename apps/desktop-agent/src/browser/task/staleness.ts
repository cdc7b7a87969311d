// An action runs only on the page that was reviewed. What it does not touch may have changed meanwhile.
import type { BrowserEffect } from '#shared/browser/task.ts';
import { mcpReadTools, referencesOf } from '#shared/browser/tool-arguments.ts';
import { isGone } from '../evidence/action-error.ts';
import { isEvidenceFailure } from '../evidence/completion-request.ts';
import { bindBrowserFormPlan } from '../forms/bind-form-plan.ts';
import { untilChosen } from '../native/choosing.ts';
import { type FieldState, holdsText } from '../targets/field-state.ts';
import { execute, onlyPrepares, type Step, wasNotDispatched } from './execute.ts';
import { observe, surfaceStates } from './observe.ts';
import type { BrowserRun, Observation } from './run-state.ts';
import type { BrowserReviewVerdict } from './types.ts';
import {
  type Change,
  changeBeneath,
  fieldsHold,
  findReplacements,
  type Replacements,
} from './what-changed.ts';

export interface FreshStep<Planned extends Step> {
  /** What has changed that the reviewed action depends on. Null when it may run. */
  readonly change: Change | 'dialog' | 'picture' | null;
  /** The same step, on the elements that the page has now. */
  readonly step: Planned;
}

/** Observes again, to see whether a reviewed action may run. */
export async function refresh<Planned extends Step>(
  run: BrowserRun,
  step: Planned,
  verdict: Pick<BrowserReviewVerdict, 'effect'>,
  reviewed: Observation = run.observation,
): Promise<FreshStep<Planned>> {
  if (!mcpReadTools.has(step.proposal.tool)) await untilChosen(run.page, run.signal);
  const now = await observe(run);
  // A plan for fields is tied to their very elements, but only since it was made: the person may have written before.
  if (run.fieldPlan && holdsAsReviewed(step, reviewed, now) && (await run.fieldPlan.matches()))
    return { change: null, step };
  const replacements = findReplacements(reviewed, now);
  const change = run.fieldPlan && replacements.size === 0 ? 'form' : findChange(run, step, verdict, reviewed);
  if (change) return { change, step };
  const args = withReplacements(step.args, replacements);
  if (run.fieldPlan) {
    await run.fieldPlan.dispose();
    run.fieldPlan = await bindBrowserFormPlan(run.page, args, run.signal);
  }
  return { change, step: { ...step, args } };
}

function holdsAsReviewed({ args }: Step, reviewed: Observation, { fieldState }: Observation): boolean {
  const planned = new Set(args.fields?.map(({ target }) => target));
  const fields = fieldState.filter(({ target }) => planned.has(target));
  return fieldsHold(fields, reviewed.fieldState);
}

/** How often a step is tried whose element the page makes anew in the last moment. */
export const MOST_TRIES = 5;

/**
 * Runs a reviewed action. Some pages write their forms anew all the time: when that took its element away in the last
 * moment, nothing was done, and the action goes to the element that stands there now.
 */
export async function executeReviewed(run: BrowserRun, step: Step, effect: BrowserEffect): Promise<void> {
  for (let [tries, current] = [1, step]; ; tries++) {
    try {
      return await execute(run, current, effect);
    } catch (error) {
      // What was to be kept was only read.
      const unread = isEvidenceFailure(error) ? error.evidenceTarget : undefined;
      const isHarmless = unread || ((wasNotDispatched(error) || onlyPrepares(current)) && isGone(error));
      if (!isHarmless || run.signal?.aborted || tries === MOST_TRIES) throw error;
      const again = await refresh(run, current, { effect });
      const isStillNamed = again.step.args.evidence?.some(({ target }) => target === unread);
      if (again.change || isStillNamed) throw error;
      run.task.journal.pop();
      delete current.diagnostic.error;
      current = again.step;
    }
  }
}

/** The arguments of a tool or of a proof, with the references that their elements have now. */
export function withReplacements<Args>(args: Args, replacements: Replacements): Args {
  if (replacements.size === 0) return args;
  return JSON.parse(JSON.stringify(args), (key, value) =>
    /target$/i.test(key) ? (replacements.get(value) ?? value) : value,
  );
}

function findChange(
  { hold, observation: now }: BrowserRun,
  step: Step,
  verdict: Pick<BrowserReviewVerdict, 'effect'>,
  reviewed: Observation,
): FreshStep<Step>['change'] {
  const { proposal, args } = step;
  const { isSpent, isPressed } = step.held ?? {};
  const { tool } = proposal;
  // Behind a dialog nothing else answers.
  if (hold.session.dialogOpen) return reviewed.text === now.text ? null : 'dialog';
  if (tool === 'browser_canvas_input' || tool === 'browser_calculate') {
    const { surface } = args;
    return visualState(reviewed, surface) === visualState(now, surface) ? null : 'picture';
  }
  const effects = [proposal.effect, verdict.effect];
  const effect = ['commit', 'prepare'].find((one) => effects.includes(one as 'commit')) ?? verdict.effect;
  const fillsIn = effect === 'prepare' && onlyPrepares(step);
  const before = fillsIn ? { ...reviewed, fieldState: withoutOthersWritten(step, reviewed, now) } : reviewed;
  if (!(isSpent || isPressed)) return changeBeneath({ tool, args, effect }, before, now);
  // Nothing is pressed any more, and what was held goes as it was, whatever is written in an emptied field.
  const { fieldState } = isSpent ? reviewed : now;
  return changeBeneath({ tool: 'browser_click', args: {}, effect }, reviewed, { ...now, fieldState });
}

/**
 * What was reviewed, without other fields in which the person writes. What they go on writing there changes
 * nothing of what is filled in.
 */
function withoutOthersWritten(
  { args }: Step,
  reviewed: Observation,
  { fieldState }: Observation,
): FieldState {
  const own = new Set(referencesOf(args));
  const others = fieldState.filter((field) => field.changedByPerson && holdsText(field));
  const written = new Set(others.map(({ target }) => target));
  return reviewed.fieldState.filter(({ target }) => own.has(target) || !written.has(target));
}

/**
 * What an action sees of the page: only the one canvas where it names that, else all of them and the fields.
 */
function visualState({ url, surfaces, fieldState }: Observation, surface: string | undefined): string {
  const states = surfaceStates(surfaces);
  return JSON.stringify([url, surface ? states.filter(({ id }) => id === surface) : [states, fieldState]]);
}
