// What a browser task is given, and what it asks of and hears from the AI.

import type { Page } from 'playwright-core';
import type { InferOutput } from 'valibot';
import type {
  BrowserDecisionFacts,
  BrowserProposal,
  BrowserTaskContext,
  CompletionEvidenceContract,
  OfferedTool,
} from '#shared/ai/facts/browser-decision.ts';
import type { BrowserReview } from '#shared/ai/replies/browser-decisions.ts';
import type { SandboxBrowserPlan } from '#shared/browser/plan.ts';
import type {
  BrowserEffect,
  BrowserJournalEntry,
  CollectedResult,
  CompletionEvidenceItem,
} from '#shared/browser/task.ts';
import type { None } from '#shared/contracts/contracts.ts';
import type { ApprovableId } from '#shared/turns/action-definitions.ts';
import type { CanvasCalculation, CanvasEntry } from '../canvas/canvas-input.ts';
import type { NamedImage } from '../evidence/completion-evidence.ts';
import type { EvidenceCategory } from '../evidence/completion-request.ts';
import type { ControlInventory } from '../evidence/control-inventory.ts';
import type { HistoryEntry } from '../evidence/observation-history.ts';
import type { BrowserExecutionProgress } from '../execution/progress.ts';
import type { FieldState } from '../targets/field-state.ts';

export interface BrowserTaskOptions {
  readonly decide: Decide;
  /** The id of the action that every result names. */
  readonly action?: ApprovableId;
  /** The plan of a pause that the user has approved. */
  readonly approvedPlan?: Partial<SandboxBrowserPlan>;
  /** The task may only read and navigate. */
  readonly readOnly?: boolean;
  /** It is done only once an approved commitment has run. Left out where nobody has said so, or the opposite. */
  readonly requiresCommit?: boolean;
  readonly taskContext?: TaskFacts | null;
  /** When the person asked for it, which may be long before it begins. */
  readonly askedAt?: number | undefined;
  /** With 1 or 2 a completion must name the elements that prove it; 2 takes their text where it can. */
  readonly completionEvidenceVersion?: number;
  /** How many actions it may take, and how far a task that keeps collecting results may go beyond that. */
  readonly maxSteps?: number;
  readonly maxCollectionSteps?: number;
  readonly protectionInspectionTimeoutMs?: number;
  readonly onProgress?: (progress: BrowserExecutionProgress) => void;
  /** Hears when the task has followed a link into a new page. */
  readonly onPage?: (page: Page) => unknown;
  /** Hears of each address that it comes to. */
  readonly onVisit?: (url: string) => void;
  readonly onError?: (error: unknown) => void;
  /** For a task that runs outside any execution. */
  readonly rootDir?: string;
  readonly privateSession?: boolean;
}

/** What the AI is told of the task beside its goal. */
export interface TaskFacts extends Partial<BrowserTaskContext> {
  /** What the task takes its content from. */
  readonly source?: unknown;
  /** Makes it a search with the site's own controls. */
  readonly nativeSiteDiscovery?: { readonly resultCardinality?: string };
}

/** Answers with a `BrowserProposal`, a `BrowserReviewVerdict` or `{ checkpointMatched }`. No answer is trusted. */
export type Decide = (
  ...question:
    | [kind: 'step' | 'review', context: BrowserDecisionContext]
    | [kind: 'cache_feedback', context: CacheFeedback]
) => Promise<unknown>;

/** What a second, independent decision makes of a proposal. */
export type BrowserReviewVerdict = Readonly<Omit<Review, 'input_question'> & Partial<Review>>;
type Review = InferOutput<typeof BrowserReview>;

/** Tells the planner why its last proposal did not run. */
export interface Feedback {
  readonly kind:
    | 'invalid_action_batch'
    | 'invalid_action'
    | 'input_question_rejected'
    | 'repeated_read_no_progress'
    | 'action_budget_exhausted'
    | 'action_review_rejected'
    | 'completion_evidence_required'
    | 'incomplete_completion'
    | 'collection_evidence_required'
    | 'action_not_dispatched'
    | 'action_failed'
    | 'request_held';
  readonly reason: string;
  readonly tool?: string;
  readonly target?: string;
  readonly actionAttempted?: false;
  readonly validationStage?: 'arguments' | 'scope' | 'binding';
  readonly category?: EvidenceCategory;
  readonly rejectedTarget?: string;
  readonly rejectedTargets?: readonly string[];
  readonly commitmentAttempted?: boolean;
  readonly requiresCommit?: boolean;
}

export interface CanvasAttempt {
  readonly sourceObservationId: number;
  readonly surface: string;
  readonly entries: readonly CanvasEntry[];
  readonly actionEffect: BrowserEffect;
  dispatchedCount: number;
  readonly applicationStatus: 'unverified';
}

export interface CanvasProvenance {
  readonly source: 'calculation' | 'explicit';
  readonly expandedForReview: boolean;
  readonly surface: string;
  readonly entryCount: number;
}

/** All that one decision knows. */
export interface BrowserDecisionContext extends BrowserDecisionFacts {
  readonly goal: string;
  readonly taskContext: TaskFacts | null;
  readonly readOnly: boolean;
  readonly requiresCommit: boolean;
  readonly observationId: number;
  readonly commitmentAttempted: boolean;
  readonly observationHistory: readonly HistoryEntry[];
  readonly collectedResults: readonly CollectedResult[];
  readonly executionBudget: { readonly actionLimit: number; readonly collectionCeiling: number };
  readonly completionEvidenceContract?: CompletionEvidenceContract;
  readonly completionEvidence?: readonly (CompletionEvidenceItem | CollectedResult)[];
  readonly completionFeedback?: Feedback;
  readonly canvasAttempt?: CanvasAttempt;
  readonly url: string;
  readonly snapshot: string;
  readonly snapshotScope: 'page' | 'controls' | 'targeted_read_review';
  readonly snapshotTruncated: boolean;
  readonly fieldState: FieldState;
  readonly fieldStateTruncated: boolean;
  /** What is chosen on the page, and sent, without a field that shows it. */
  readonly pressedChoices?: readonly string[];
  readonly actionCache: {
    readonly version: 3;
    readonly bypassRead: boolean;
    readonly history: readonly unknown[];
    readonly observation: Omit<ControlInventory, 'fields'>;
  };
  readonly lastToolResult?: string;
  readonly calculation?: CanvasCalculation;
  readonly canvasInputProvenance?: CanvasProvenance;
  readonly journal: readonly BrowserJournalEntry[];
  readonly approvedFields?: readonly { readonly label: string; readonly value: string }[];
  readonly canvasImages: readonly NamedImage[];
  readonly canvases: readonly { id: string; width: number; height: number; hash: string }[];
  readonly proposal?: BrowserProposal;
  readonly batchReviewVersion?: 1;
  readonly tools: readonly OfferedTool[];
}

export type EveryFactIsKnown = None<Exclude<keyof BrowserDecisionContext, keyof BrowserDecisionFacts>>;

/** How an action came out that concerns the hosted service's cache. */
export interface CacheFeedback {
  readonly actionCacheFeedback: {
    readonly receipt: unknown;
    readonly outcome: 'succeeded' | 'failed';
    readonly verified?: boolean;
    readonly observation?: Omit<BrowserDecisionContext, 'canvasImages'>;
    readonly reviewedEffect?: string;
    readonly history?: readonly unknown[];
  };
}
