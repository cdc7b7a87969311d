import { isIntegerWithin, membersOf } from '../checks.ts';

/** What the user reads while the agent works in a page. */
export const browserStageLabels = Object.freeze({
  prepare: 'Preparing page context',
  waiting: 'Waiting for this page to be available',
  navigate: 'Opening the requested page',
  native_search: 'Searching this site',
  native_results: 'Native results found',
  native_open: 'Opening the best matching result',
  native_choice: 'Choose a result to continue',
  native_opened: 'Native result opened',
  native_stopped: 'Native search stopped safely',
  connect: 'Connecting to the page',
  inspect: 'Checking page safety',
  snapshot: 'Reading page controls',
  inspect_wait: 'Waiting for page inspection',
  capture: 'Reading the visible page',
  fields: 'Checking current field values',
  plan: 'Planning the next action',
  review: 'Checking the planned action',
  provider: 'Checking the connected app',
  calculate: 'Calculating from the page',
  execute: 'Performing the action',
  fill: 'Filling the canvas',
  verify: 'Verifying completion',
  replan: 'Rechecking before continuing',
  completed: 'Completion verified',
  stopped: 'Stopped before verified completion',
  approval: 'Waiting for your approval',
} as const);
export type BrowserStage = keyof typeof browserStageLabels;

/** How far a browser task is. It says nothing about the page and holds nothing that could be run. */
export interface BrowserTaskProgress {
  stage: BrowserStage;
  /** This and the next two in milliseconds since the epoch. */
  startedAt?: number;
  stageStartedAt?: number;
  updatedAt?: number;
  /** Number of the current action. */
  step?: number;
  /** Items done and planned, in stages that count them. */
  completed?: number;
  total?: number;
}

const COUNTERS = ['startedAt', 'stageStartedAt', 'updatedAt', 'step', 'completed', 'total'] as const;

/** What may be shown of a progress record, or null. */
export function browserTaskProgress(value: unknown): BrowserTaskProgress | null {
  const { stage, ...counted } = membersOf(value);
  if (!isBrowserStage(stage)) return null;
  const progress: BrowserTaskProgress = { stage };
  for (const counter of COUNTERS) {
    const count = counted[counter];
    if (isIntegerWithin(count, 0, Number.MAX_SAFE_INTEGER)) progress[counter] = count;
  }
  if (Number(progress.completed) > Number(progress.total)) delete progress.completed;
  return progress;
}

function isBrowserStage(value: unknown): value is BrowserStage {
  return typeof value === 'string' && Object.hasOwn(browserStageLabels, value);
}
