// What a decision is told: the page within its bounds, the run so far, and the tools that fit the moment.
import type { BrowserProposal, OfferedTool } from '#shared/ai/facts/browser-decision.ts';
import { canvasInputTool } from '../canvas/canvas-input.ts';
import { browserCalculationTool } from '../evidence/calculation.ts';
import { browserCollectResultsTool } from '../evidence/collected-results.ts';
import {
  browserProcedureObservation,
  type ControlInventory,
  LARGEST_FIELD_STATE,
  LONGEST_PAGE_TEXT,
} from '../evidence/control-inventory.ts';
import { browserReviewEvidence } from '../evidence/review-evidence.ts';
import { browserFormPlanTool } from '../forms/form-plan.ts';
import { browserActionBatchTool } from '../targets/action-batch.ts';
import { type FieldState, toldFieldState } from '../targets/field-state.ts';
import { type BrowserRun, hasSucceeded, mayCollect, type Observation } from './run-state.ts';
import type { BrowserDecisionContext } from './types.ts';

const MOST_BATCH_FIELDS = 40;

/** The facts of the current observation: for a step, or with a proposal for its review. */
export function decisionContext(run: BrowserRun, proposal?: BrowserProposal): BrowserDecisionContext {
  const { goal, readOnly, task, observation, budget, cache, capture } = run;
  const { surfaces, viewport } = observation;
  const { fields: _, ...controls } = inventoryOf(observation);
  const contract = evidenceContract(run);
  const pressedChoices = observation.forms.flatMap(({ choices }) => choices);
  const tools = offeredTools(run);
  return {
    goal,
    taskContext: task.taskContext,
    readOnly,
    requiresCommit: task.requiresCommit,
    observationId: observation.id,
    commitmentAttempted: run.committed || (proposal?.status === 'complete' && hasSucceeded(run, 'commit')),
    observationHistory: run.history.read(),
    collectedResults: run.results.read(),
    executionBudget: {
      actionLimit: budget.limit,
      collectionCeiling: run.options.maxCollectionSteps ?? budget.step,
    },
    ...(contract && { completionEvidenceContract: contract, completionEvidence: capture?.evidence ?? [] }),
    ...(run.feedback && { completionFeedback: run.feedback }),
    ...(run.canvasAttempt && { canvasAttempt: run.canvasAttempt }),
    url: run.page.url(),
    ...pageText(run, proposal),
    ...fittingFields(observation),
    ...(pressedChoices.length > 0 && { pressedChoices }),
    actionCache: {
      version: 3,
      bypassRead: cache.bypassRead,
      history: [...cache.history],
      observation: controls,
    },
    ...(run.lastToolResult && { lastToolResult: run.lastToolResult }),
    ...(run.calculation && { calculation: run.calculation }),
    journal: structuredClone(task.journal.slice(readOnly ? -12 : -24)),
    ...(task.approvedFields.length > 0 && { approvedFields: [...task.approvedFields] }),
    canvasImages: [
      ...(capture?.images ?? []),
      ...(viewport ? [{ id: 'viewport', image: viewport }] : []),
      ...surfaces.map(({ id, image }) => ({ id, image })),
    ],
    canvases: surfaces.map(({ id, width, height, hash }) => ({ id, width, height, hash })),
    ...(proposal && { proposal }),
    tools: proposal ? tools.filter(({ name }) => name === proposal.tool) : tools,
  };
}

const inventories = new WeakMap<Observation, ControlInventory>();

/** The controls of an observation. Several questions of one turn need them, and a long page makes them costly. */
export function inventoryOf(observation: Observation): ControlInventory {
  const { snapshot, fieldState } = observation;
  const inventory = inventories.get(observation) ?? browserProcedureObservation(snapshot, fieldState);
  inventories.set(observation, inventory);
  return inventory;
}

/**
 * Whether to show only the controls of a page. Who is to act on an endless one needs all of them more than
 * the beginning of its text.
 */
function showsControlsOnly({ observation, readOnly }: BrowserRun): boolean {
  return observation.snapshot.length > LONGEST_PAGE_TEXT && !readOnly && inventoryOf(observation).complete;
}

const MOST_NEW_TEXTS = 5;
const LONGEST_NEW_TEXT = 200;

/**
 * The first texts that a page has got since an earlier view of it. They may be all that tells that a press has worked, and
 * whoever doesn't see them presses again.
 */
export function textsSince(earlier: string, snapshot: string): string {
  const before = new Set(earlier.split('\n').map((line) => line.trim()));
  const isNewText = (line: string) =>
    /^- (?:paragraph|text|status|alert|generic)\b.*: ./.test(line) && !before.has(line);
  const lines = snapshot.split('\n').map((line) => line.trim());
  const found = lines.filter(isNewText).slice(0, MOST_NEW_TEXTS);
  return found.map((line) => line.slice(0, LONGEST_NEW_TEXT).toWellFormed()).join('\n');
}

function pageText(
  run: BrowserRun,
  proposal: BrowserProposal | undefined,
): Pick<BrowserDecisionContext, 'snapshot' | 'snapshotScope' | 'snapshotTruncated'> {
  const { snapshot } = run.observation;
  const excerpt = proposal && browserReviewEvidence(snapshot, proposal);
  if (excerpt) return { snapshot: excerpt.snapshot, snapshotScope: excerpt.scope, snapshotTruncated: true };
  if (showsControlsOnly(run)) {
    const { snapshot: controls } = inventoryOf(run.observation);
    const came = run.lastInput && textsSince(run.lastInput.seen.snapshot, snapshot);
    return {
      snapshot: [came, controls].filter(Boolean).join('\n'),
      snapshotScope: 'controls',
      snapshotTruncated: false,
    };
  }
  const snapshotTruncated = snapshot.length > LONGEST_PAGE_TEXT;
  return { snapshot: snapshot.slice(0, LONGEST_PAGE_TEXT), snapshotScope: 'page', snapshotTruncated };
}

/**
 * The fields that fit into what the planner is told. One that is too large is left out; a smaller one after it may
 * still fit.
 */
export function fittingFields(observation: Observation): {
  fieldState: FieldState;
  fieldStateTruncated: boolean;
} {
  const inventory = inventoryOf(observation);
  const fields = inventory.complete ? inventory.fields : observation.fieldState;
  let room = LARGEST_FIELD_STATE;
  const fieldState = toldFieldState(fields).filter((field) => {
    const size = Buffer.byteLength(JSON.stringify(field));
    if (size > room) return false;
    room -= size;
    return true;
  });
  return { fieldState, fieldStateTruncated: fieldState.length < observation.fieldState.length };
}

/** What a completion has to prove. Null where it is judged from the observation alone. */
export function evidenceContract(
  run: BrowserRun,
): BrowserDecisionContext['completionEvidenceContract'] | null {
  const { completionEvidenceVersion: version, requiresCommit } = run.task;
  if (version !== 1 && version !== 2) return null;
  const hasChanged = hasSucceeded(run, 'prepare') || hasSucceeded(run, 'commit');
  return {
    version,
    required: run.observation.surfaces.length === 0,
    pageEvidenceAllowed: !requiresCommit && hasSucceeded(run, 'navigate') && !hasChanged,
    collectedResultsAllowed: mayCollect(run),
  };
}

export function offeredTools(run: BrowserRun): OfferedTool[] {
  const { observation, hold } = run;
  const hasCanvas = observation.surfaces.length > 0;
  const isPlainPage = !hasCanvas && !hold.session.dialogOpen;
  const seesAll = observation.snapshot.length <= LONGEST_PAGE_TEXT || showsControlsOnly(run);
  const mayGroup =
    isPlainPage && !run.committed && seesAll && !fittingFields(observation).fieldStateTruncated;
  const fields = observation.fieldState.length;
  return [
    isPlainPage && mayCollect(run) && browserCollectResultsTool,
    ...hold.session.tools.filter(({ name }) => name !== 'browser_mouse_click_xy'),
    hasCanvas && canvasInputTool,
    hasCanvas && browserCalculationTool,
    mayGroup && fields <= MOST_BATCH_FIELDS && browserActionBatchTool,
    mayGroup && fields > 0 && !run.fieldPlansWithdrawn && browserFormPlanTool,
  ].filter((tool) => tool !== false);
}
