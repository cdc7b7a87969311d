// An action runs only on the page that was reviewed. What it does not touch may have changed meanwhile.
import { raceRequestCancellation } from '../../execution/request-cancellation.ts';
import { mcpReadTools } from '../session/tool-arguments.ts';
import {
  captureMCPInteractionState,
  captureMCPNavigationState,
  captureMCPPreparationState,
} from '../targets/review-bindings.ts';
import { isProcedure } from './action-cache.ts';
import { inventoryOf } from './decision-context.ts';
import type { Step } from './execute.ts';
import { observe, surfaceStates } from './observe.ts';
import type { BrowserRun, Observation, RunState } from './run-state.ts';
import type { BrowserReviewVerdict } from './types.ts';

const REPLAYABLE_TOOLS = [
  'browser_click',
  'browser_hover',
  'browser_type',
  'browser_fill_form',
  'browser_select_option',
];

/** Notes how the page's fields, links and controls are at the moment when the planner is asked. */
export async function bindTurn(run: BrowserRun): Promise<void> {
  await releaseBindings(run);
  if (run.hold.session.dialogOpen) return;
  const {
    page,
    observation: { fieldState },
  } = run;
  const [preparation, navigation, interaction] = await raceRequestCancellation(run.signal, () =>
    Promise.all([
      captureMCPPreparationState(page, fieldState),
      captureMCPNavigationState(page, fieldState),
      captureMCPInteractionState(page, fieldState),
    ]),
  );
  run.bindings = { preparation, navigation, interaction };
}

export async function releaseBindings(run: RunState): Promise<void> {
  const bindings = Object.values(run.bindings);
  run.bindings = {};
  await Promise.all(bindings.map((binding) => binding?.dispose()));
}

/** Observes again, and tells whether the reviewed action would now meet something else. */
export async function hasGoneStale(
  run: BrowserRun,
  step: Step,
  verdict: BrowserReviewVerdict,
): Promise<boolean> {
  const reviewed = { ...run.observation, url: run.page.url(), controls: inventoryOf(run.observation) };
  const now = await observe(run);
  const { proposal, args } = step;
  const { tool } = proposal;
  const { fieldState } = now;
  const { preparation, navigation, interaction, fieldPlan } = run.bindings;
  const both = (effect: string) => proposal.effect === effect && verdict.effect === effect;
  const commits = proposal.effect === 'commit' || verdict.effect === 'commit';
  const hasMoved = reviewed.url !== run.page.url();
  const hasChanged = hasMoved || reviewed.text !== now.text;

  // Behind a dialog no binding would answer.
  if (run.hold.session.dialogOpen) return hasChanged;
  if (run.batch && !(await run.batch.binding.matches(fieldState))) return true;
  if (mcpReadTools.has(tool) && !commits && verdict.effect !== 'prepare') return false;
  const linkHolds = both('navigate') ? await navigation?.matches(tool, args, fieldState) : null;
  if (typeof linkHolds === 'boolean') return !linkHolds;
  if (both('read') && (await interaction?.matches(tool, args, fieldState))) return false;
  if (fieldPlan) return !(await fieldPlan.matches());
  if (both('prepare') && preparation?.supports(tool, args))
    return !(await preparation.matches(tool, args, fieldState));
  if (commits) return hasChanged;

  if (tool === 'browser_canvas_input' || tool === 'browser_calculate') {
    return hasMoved || visualState(reviewed, args.surface) !== visualState(now, args.surface);
  }
  const isReplay = isProcedure(proposal) && proposal.actionCache?.hit && REPLAYABLE_TOOLS.includes(tool);
  if (isReplay && reviewed.controls.complete) {
    return hasMoved || JSON.stringify(reviewed.controls) !== JSON.stringify(inventoryOf(now));
  }
  return hasChanged;
}

/** Only the one canvas where an action names it, else all of them and the fields. */
function visualState({ surfaces, fieldState }: Observation, surface: string | undefined): string {
  const states = surfaceStates(surfaces);
  return JSON.stringify(surface ? states.filter(({ id }) => id === surface) : [states, fieldState]);
}
