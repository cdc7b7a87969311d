import type { InferOutput } from 'valibot';

import type { BrowserStep } from '../replies/browser-decisions.ts';

/** What was said, told to whoever carries out a browser task. */
export interface BrowserTaskContext {
  readonly relationship: 'continue_pending' | 'related_request' | 'new_task' | null;
  readonly latestUserMessage: string;
  readonly conversation: readonly { readonly role: 'user' | 'assistant'; readonly text: string }[];
  readonly service?: string | null;
}

/** What the planner wants to do next. What it leaves out may also be null. */
export type BrowserProposal = {
  readonly [Name in keyof Step]: Step[Name] | (undefined extends Step[Name] ? null : never);
};
type Step = InferOutput<typeof BrowserStep>;

export interface OfferedTool {
  readonly name: string;
  readonly description?: string;
  readonly contractVersion?: number;
  readonly inputSchema: object;
}

export interface CompletionEvidenceContract {
  readonly version: number;
  readonly required: boolean;
  readonly pageEvidenceAllowed: boolean;
  readonly collectedResultsAllowed: boolean;
}

/** A part of a page as it was read. */
export interface EarlierPage {
  readonly url: string;
  readonly snapshot: string;
  readonly inspections?: readonly unknown[];
  readonly fieldObservations?: readonly unknown[];
}

/** What is told with a question about the next step on a page. The application sends no others, and the guide reads no others. */
export interface BrowserDecisionFacts extends OtherFacts {
  readonly completionEvidenceContract?: CompletionEvidenceContract;
  readonly observationHistory?: readonly EarlierPage[];
  readonly proposal?: BrowserProposal;
  readonly taskContext?: Partial<BrowserTaskContext> | null;
  readonly tools?: readonly OfferedTool[];
}

type OtherFacts = {
  readonly [Name in
    | 'actionCache'
    | 'approvedFields'
    | 'batchReviewVersion'
    | 'calculation'
    | 'canvasAttempt'
    | 'canvases'
    | 'canvasImages'
    | 'canvasInputProvenance'
    | 'collectedResults'
    | 'commitmentAttempted'
    | 'completionEvidence'
    | 'completionFeedback'
    | 'executionBudget'
    | 'fieldState'
    | 'fieldStateTruncated'
    | 'goal'
    | 'journal'
    | 'lastToolResult'
    | 'observationId'
    | 'pressedChoices'
    | 'readOnly'
    | 'requiresCommit'
    | 'snapshot'
    | 'snapshotScope'
    | 'snapshotTruncated'
    | 'url']?: unknown;
};
