// An action runs only on the page that was reviewed. What it does not touch may have changed meanwhile.
import type { Step } from './execute.ts';
import { observe, surfaceStates } from './observe.ts';
import type { BrowserRun, Observation } from './run-state.ts';
import type { BrowserReviewVerdict } from './types.ts';
import { type Change, changeBeneath } from './what-changed.ts';

/** Observes again, and tells what has changed that the reviewed action depends on. Null when it may run. */
export async function findChange(
  run: BrowserRun,
  step: Step,
  verdict: Pick<BrowserReviewVerdict, 'effect'>,
  reviewed: Observation = run.observation,
): Promise<Change | 'dialog' | 'picture' | null> {
  const now = await observe(run);
  const { proposal, args } = step;
  const { tool } = proposal;
  // Behind a dialog nothing else answers.
  if (run.hold.session.dialogOpen) return reviewed.text === now.text ? null : 'dialog';
  if (run.fieldPlan) return (await run.fieldPlan.matches()) ? null : 'form';
  if (tool === 'browser_canvas_input' || tool === 'browser_calculate') {
    const { surface } = args;
    return visualState(reviewed, surface) === visualState(now, surface) ? null : 'picture';
  }
  const effects = [proposal.effect, verdict.effect];
  const effect = ['commit', 'prepare'].find((one) => effects.includes(one as 'commit')) ?? verdict.effect;
  return changeBeneath({ tool, args, effect }, reviewed, now);
}

/** Only the one canvas where an action names it, else all of them and the fields. */
function visualState({ url, surfaces, fieldState }: Observation, surface: string | undefined): string {
  const states = surfaceStates(surfaces);
  return JSON.stringify([url, surface ? states.filter(({ id }) => id === surface) : [states, fieldState]]);
}
