import { randomUUID } from 'node:crypto';
import type { ElementHandle, Page } from 'playwright-core';
import type { BrowserProposal } from '#shared/ai/facts/browser-decision.ts';

import type { BrowserFailureStage, BrowserJournalEntry } from '#shared/browser/task.ts';
import { type BrowserActionTraceEntry, browserActionTrace } from '#shared/tasks/browser-action-trace.ts';
import {
  type BrowserStage,
  type BrowserTaskProgress,
  browserStageLabels,
} from '#shared/tasks/browser-progress.ts';
import type { ApprovableId } from '#shared/turns/action-definitions.ts';
import { getRequestCancellationSignal } from '../../execution/request-cancellation.ts';
import type { CanvasCalculation } from '../canvas/canvas-input.ts';
import type { CanvasSurface } from '../canvas/rendered-state.ts';
import { type CollectedResults, createBrowserCollectedResults } from '../evidence/collected-results.ts';
import type { NamedImage } from '../evidence/completion-evidence.ts';
import { createBrowserObservationHistory, type ObservationHistory } from '../evidence/observation-history.ts';
import type { FormPlanBinding } from '../forms/bind-form-plan.ts';
import type { FormReading, LeftField, MenuPlace } from '../session/surroundings.in-page.ts';
import type { FieldState } from '../targets/field-state.ts';
import type { Step } from './execute.ts';
import { type PageWork, workOn } from './own-words.ts';
import type { PageHold } from './page-hold.ts';
import type { HeldRequest } from './request-content.ts';
import type {
  BrowserDecisionContext,
  BrowserReviewVerdict,
  BrowserTaskOptions,
  CanvasAttempt,
  Feedback,
  TaskFacts,
} from './types.ts';

export const BROWSER_STEPS = 'sandboxed_browser_steps';

/** A run that has got hold of its page. */
export interface BrowserRun extends RunState {
  hold: PageHold;
}

/** Everything that one run of a browser task knows. It is one flow, so whoever runs may change it. */
export interface RunState {
  readonly id: string;
  readonly goal: string;
  readonly action: ApprovableId;
  readonly readOnly: boolean;
  readonly options: BrowserTaskOptions;
  readonly signal: AbortSignal | null;
  readonly progress: RunProgress;
  /** Tells what the person has written on the page from what the task has. */
  readonly work: PageWork;
  /** The fields whose text the task has typed, and those where it was told that a text would be lost. */
  readonly ownTexts: Set<string>;
  readonly warnedOf: Set<string>;
  /** What a pause hands on to the run that resumes it. */
  task: TaskRecord;

  page: Page;
  hold: PageHold | null;
  /** An approval has taken the hold over. */
  paused: boolean;
  stage: BrowserFailureStage;
  observation: Observation;
  wantsViewport: boolean;
  readonly history: ObservationHistory;
  readonly results: CollectedResults;

  /** A commitment was sent, or was about to be. */
  committed: boolean;
  /** The page just before that. */
  seenBeforeCommit: string;
  /** A click or a drag failed after it may have reached the page. */
  uncertainInput: boolean;
  readonly budget: Budget;
  decisions: number;
  /** Proposals refused since the last action that ran. */
  corrections: number;
  /** Proposals in a row that the page has overtaken. */
  stale: number;
  feedback: Feedback | null;
  /** The second chances that are given only once. */
  readonly recoveriesUsed: Set<'repeated_read' | 'target' | 'cache' | 'unsent_form'>;
  fieldPlansWithdrawn: boolean;
  /** The keys of what was read since the last action of another effect. */
  readonly reads: Set<string>;

  lastToolResult: string;
  calculation: CanvasCalculation | null;
  calculationFailures: number;
  canvasAttempt: CanvasAttempt | null;
  /** What may have made the page send something that nobody has approved. */
  lastInput: LastInput | null;
  /** The last one, when its request was held. */
  held: HeldInput | null;
  /** The addresses where it has been. */
  readonly visited: string[];
  /** The proof of the completion under review. */
  capture: {
    readonly evidence: BrowserDecisionContext['completionEvidence'];
    readonly images: readonly NamedImage[];
  } | null;

  /** Ties a `browser_set_fields` to its controls. */
  fieldPlan: FormPlanBinding | null;
  batch: QueuedBatch | null;
  readonly cache: CacheState;
  readonly discovery: { searched: boolean; sawResults: boolean; navigated: boolean };
}

interface LastInput extends Pick<HeldInput, 'step' | 'seen' | 'control'> {
  readonly entry: BrowserJournalEntry;
  readonly changeBefore: TaskRecord['lastChange'];
  /** The thing on which the dialog or menu of the step was opened, or ''. */
  readonly openedOn: string;
}

export interface HeldInput {
  readonly step: Step;
  /** The page before it. */
  readonly seen: Observation;
  readonly requests: readonly HeldRequest[];
  readonly entry: BrowserJournalEntry;
  /** What it pressed. The page may call it something else since. */
  readonly control: ElementHandle | null;
  /** What it is called between quotation marks. */
  readonly name: string;
  /** What the person is told of it. */
  readonly message: string;
}

export interface TaskRecord {
  readonly requiresCommit: boolean;
  /** Nobody has said whether something is to be sent. */
  readonly mayRequireCommit: boolean;
  /** What changed the page last: a press that may have sent something, or something that was filled in. */
  lastChange: 'press' | FilledPart | null;
  readonly completionEvidenceVersion: number;
  readonly taskContext: TaskFacts | null;
  readonly journal: BrowserJournalEntry[];
  /** What the fields held that went out with approved steps. The person may have written there themselves. */
  readonly approvedFields: { readonly label: string; readonly value: string }[];
  /** One for each proposal, to be shown. */
  readonly diagnostics: BrowserActionTraceEntry[];
  /** What the earlier pages of a form have taken along. The person approves it with the last one. */
  readonly sentBefore: SentPage[];
}

export interface FilledPart extends Pick<Observation, 'document'> {
  readonly targets: readonly string[];
}

export interface SentPage {
  /** The one that it stood in last. */
  document: number;
  /** All its fields there. */
  places: ReadonlySet<string>;
  /** The page as it was left, but for what every load numbers anew. */
  readonly looks: string;
  /** Else it waits on the page until the rest is filled in. */
  readonly isSent: boolean;
  /** It was left by a button such as "Next". */
  readonly saysNext: boolean;
  readonly fields: readonly { readonly label: string; readonly value: string }[];
  /** What was written there, or else chosen, by field, but for what has been answered anew since. */
  readonly answers: Map<string, string>;
  readonly leftAt: number;
  /** The person has gone back to it since, and may have changed what it holds. */
  isTheirs?: boolean;
  /** It stands on the page, still or again. */
  isShown: boolean;
  /** Something was only filled in since: while any field of it is there, it has not been left. */
  stays: boolean;
}

export interface Observation {
  readonly id: number;
  readonly url: string;
  /** Another number after every load. */
  readonly document: number;
  /** In the tab's history, with the title. */
  readonly place?: string;
  readonly at: number;
  /** The snapshot, the fields and the canvases in one text. */
  readonly text: string;
  readonly snapshot: string;
  readonly fieldState: FieldState;
  readonly forms: readonly FormReading[];
  readonly menus?: readonly MenuPlace[];
  readonly left?: readonly LeftField[];
  readonly frames: Readonly<Record<string, string>>;
  /** Of the observation before it. */
  readonly earlier?: Pick<Observation, 'snapshot' | 'forms' | 'at'>;
  readonly surfaces: readonly CanvasSurface[];
  readonly viewport: string | null;
}

/** In actions. A task that collects gets `step` more for as long as it finds results, up to the ceiling. */
interface Budget {
  limit: number;
  readonly step: number;
  readonly ceiling: number;
  resultsAtLastRaise: number;
}

/** Actions that were planned together and are released one by one. */
export interface QueuedBatch {
  queue: BrowserProposal[];
  /** The action before left exactly what it should. */
  ready: boolean;
  readonly sharedVerdicts: Map<BrowserProposal, BrowserReviewVerdict>;
  groupReviews: boolean;
}

export interface CacheReceipt {
  readonly receipt: unknown;
  readonly proposal: BrowserProposal;
}

interface CacheState {
  pending: CacheReceipt | null;
  /** Of the commitment that was approved, until its outcome is verified. */
  approved: CacheReceipt | null;
  history: unknown[];
  bypassRead: boolean;
}

const DEFAULT_STEPS = 24;
const HIGHEST_CEILING = 64;

const NOTHING_SEEN: Observation = {
  id: 0,
  url: '',
  document: 0,
  at: 0,
  text: '',
  snapshot: '',
  viewport: null,
  fieldState: [],
  forms: [],
  frames: {},
  surfaces: [],
};

export function createRunState(page: Page, goal: string, options: BrowserTaskOptions): RunState {
  const { maxSteps = DEFAULT_STEPS, maxCollectionSteps = maxSteps } = options;
  const { requiresCommit, completionEvidenceVersion = 0, taskContext = null } = options;
  const ceiling = Number.isInteger(maxCollectionSteps)
    ? Math.min(HIGHEST_CEILING, Math.max(maxSteps, maxCollectionSteps))
    : maxSteps;
  const run: RunState = {
    id: randomUUID(),
    goal,
    action: options.action ?? BROWSER_STEPS,
    readOnly: options.readOnly ?? false,
    work: workOn(
      page,
      options.approvedPlan ? null : (taskContext?.latestUserMessage ?? goal),
      taskContext?.relationship === 'continue_pending',
      options.askedAt,
    ),
    ownTexts: new Set(),
    warnedOf: new Set(),
    options,
    signal: getRequestCancellationSignal(),
    progress: createRunProgress(options.onProgress, () => run.task.diagnostics),
    task: {
      requiresCommit: requiresCommit ?? false,
      mayRequireCommit: requiresCommit === undefined,
      lastChange: null,
      completionEvidenceVersion,
      taskContext,
      journal: [],
      approvedFields: [],
      diagnostics: [],
      sentBefore: [],
    },
    page,
    hold: null,
    paused: false,
    stage: 'connect',
    observation: NOTHING_SEEN,
    wantsViewport: false,
    history: createBrowserObservationHistory(),
    results: createBrowserCollectedResults(),
    committed: false,
    seenBeforeCommit: '',
    uncertainInput: false,
    budget: { limit: maxSteps, step: maxSteps, ceiling, resultsAtLastRaise: 0 },
    decisions: 0,
    corrections: 0,
    feedback: null,
    recoveriesUsed: new Set(),
    fieldPlansWithdrawn: false,
    reads: new Set(),
    lastToolResult: '',
    calculation: null,
    calculationFailures: 0,
    canvasAttempt: null,
    lastInput: null,
    held: null,
    visited: [],
    capture: null,
    fieldPlan: null,
    stale: 0,
    batch: null,
    cache: { pending: null, approved: null, history: [], bypassRead: false },
    discovery: { searched: false, sawResults: false, navigated: false },
  };
  return run;
}

/** The entries whose input may have reached the page. */
export function attemptedEntries({ task }: RunState): BrowserJournalEntry[] {
  return task.journal.filter(({ attempted, op }) => attempted && op !== 'browser_calculate');
}

export function actionsUsed(run: RunState): number {
  return attemptedEntries(run).reduce((sum, { inputCount = 1 }) => sum + inputCount, 0);
}

export function hasSucceeded({ task }: RunState, effect: BrowserJournalEntry['actionEffect']): boolean {
  return task.journal.some(({ ok, actionEffect }) => ok && actionEffect === effect);
}

/**
 * Whether something approved was sent, or may have been, also on the way to a later step: the task begun anew would
 * repeat it.
 */
export const hasSent = (run: RunState): boolean => run.committed || hasSucceeded(run, 'commit');

/** Whether a task may rest on what it saw earlier: only one that changes nothing. */
export const mayCollect = (run: RunState): boolean =>
  run.readOnly && !run.task.requiresCommit && !run.committed;

export const isSiteDiscovery = (run: RunState): boolean => Boolean(run.task.taskContext?.nativeSiteDiscovery);

/** Counts a refused proposal. False for the third in a row, which ends the run. */
export const takeCorrection = (run: RunState): boolean => ++run.corrections <= 2;

/** One line for the log: identifiers, counts and times, never what a page, the user or a model said. */
export function logEvent(run: RunState, event: string, facts: object, level: 'info' | 'warn' = 'info'): void {
  console[level](JSON.stringify({ event, browserRunId: run.id, ...facts }));
}

export interface RunProgress {
  /** Without a stage it only tells again, as after a diagnostic has changed. */
  report(stage?: BrowserStage, counts?: Pick<BrowserTaskProgress, 'step' | 'completed' | 'total'>): void;
  readonly stage: BrowserStage;
  readonly startedAt: number;
  /** The milliseconds spent in each stage that was left. */
  timings(): Partial<Record<BrowserStage, number>>;
}

function createRunProgress(
  onProgress: BrowserTaskOptions['onProgress'],
  diagnostics: () => readonly BrowserActionTraceEntry[],
): RunProgress {
  const startedAt = Date.now();
  const timings: Partial<Record<BrowserStage, number>> = {};
  let current: BrowserTaskProgress & { stageStartedAt: number } = {
    stage: 'connect',
    startedAt,
    stageStartedAt: startedAt,
    step: 0,
  };

  return Object.freeze({
    startedAt,
    get stage() {
      return current.stage;
    },
    timings: () => ({ ...timings }),
    report(stage = current.stage, counts = {}) {
      const now = Date.now();
      if (stage !== current.stage) {
        timings[current.stage] = (timings[current.stage] ?? 0) + now - current.stageStartedAt;
        current = { stage, startedAt, stageStartedAt: now, step: current.step };
      }
      current = { ...current, ...counts, updatedAt: now };
      onProgress?.({
        phase: stage === 'verify' ? 'verifying' : 'executing',
        status: 'running',
        title: browserStageLabels[stage],
        browserProgress: current,
        browserActionTrace: browserActionTrace(diagnostics()),
      });
    },
  } satisfies RunProgress);
}
