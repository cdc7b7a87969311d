import type { EvidenceCache } from '#shared/turns/execution.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import { withBrowserExecutionOwner } from '../../browser/contract.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { openTurnBrowser, type TurnBrowser } from '../browser/turn-browser.ts';
import { type Destinations, readDestinations } from '../inputs/destinations.ts';
import type { TurnInputs } from '../inputs/turn-inputs.ts';
import { type MatchedWorkflows, matchWorkflows } from '../workflows/match-workflows.ts';
import {
  evidenceForTurn,
  type FollowedWorkflow,
  replayFollowedWorkflow,
} from '../workflows/refresh-evidence.ts';
import { replayWorkflow } from '../workflows/replay-workflow.ts';
import { type Turn, turnBrowserOwner } from './turn.ts';

/** A turn with all that carrying it out may need. */
export interface PreparedTurn {
  readonly turn: Turn;
  readonly inputs: TurnInputs;
  readonly browser: TurnBrowser;
  readonly workflows: MatchedWorkflows;
  /** What repeating the matching workflow came to: the turn needs nothing else. */
  readonly replayed: AgentTurnResult | null;
  readonly followed: FollowedWorkflow | null;
  readonly evidenceCache: EvidenceCache | null;
  readonly destinations: Destinations;
}

export async function prepareTurn(
  turn: Turn,
  inputs: TurnInputs,
  services: RuntimeServices,
): Promise<PreparedTurn> {
  const { clock } = turn;
  const browser = await openTurnBrowser(turn, inputs, services);
  const workflows = await clock.time('Workflow matching', () => matchWorkflows(turn, inputs, services));
  // The browser may have taken its time, and what is repeated now acts on the world.
  throwIfRequestCancelled(turn.signal);
  const { recorded } = workflows;
  const besideTask = <Result>(replay: () => Result) =>
    withBrowserExecutionOwner(turnBrowserOwner(turn), replay);
  const replayed =
    recorded &&
    (await clock.time('Recorded workflow replay', () =>
      besideTask(() => replayWorkflow(recorded, inputs.startedAt, browser, services)),
    ));
  return clock.time('Context preparation', async () => {
    const followed = recorded
      ? null
      : await besideTask(() => replayFollowedWorkflow(turn, inputs, browser, services));
    return {
      turn,
      inputs,
      browser,
      workflows,
      replayed,
      followed,
      evidenceCache: evidenceForTurn(followed, inputs, services),
      destinations: await readDestinations(turn, services),
    };
  });
}
