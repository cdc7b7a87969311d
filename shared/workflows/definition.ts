// A workflow, which people know as an automation: a recording, a list of skill steps or a plain instruction.

import type { AgentInteraction } from '../catalog/agent-interactions.ts';
import type { WorkflowCatalogEntry, WorkflowConfirmation } from '../catalog/workflow-catalog.ts';
import type { JsonRecord } from '../checks.ts';
import type { RiskLevel } from '../risk-levels.ts';
import type { ActionName } from '../turns/action-names.ts';
import type { WorkflowRecording } from './recording.ts';

export type { WorkflowConfirmation };

/** `internal` is the hosted catalog, `default` one of its workflows as a link shares it. */
export type WorkflowSource = 'user' | 'community' | 'internal' | 'default' | 'agent_catalog';

/** What only the workflows of a catalog have. */
type CatalogFields = Partial<
  Pick<
    WorkflowCatalogEntry,
    | 'category'
    | 'priority'
    | 'safetyLabel'
    | 'appIdentity'
    | 'inputCollection'
    | 'launchMode'
    | 'requiresConnectedDomains'
    | 'agentId'
    | 'confirmation'
    | 'browserSuggestion'
    | 'browserContextInput'
  >
>;

/** One workflow, from whichever source. A member is absent unless its source sets it. */
export interface WorkflowDefinition extends CatalogFields {
  readonly id: string;
  readonly name?: string;
  /** The request that runs it. */
  readonly command?: string;
  /** The user's own wording of that request. */
  readonly originalQuery?: string;
  readonly description?: string | null;
  readonly instructions?: string | null;
  /** Its site, or `local`. */
  readonly domain?: string;
  /** The page of that site on which it starts. */
  readonly contextUrl?: string | null;
  readonly action?: ActionName;
  /** Without one it is `navigation`. */
  readonly risk?: RiskLevel;
  /** Never stored on the user's own. */
  readonly source?: WorkflowSource;

  /** 2 with skill steps, else 1. */
  readonly schemaVersion?: number;
  readonly inputs?: InputSchema | null;
  readonly steps?: readonly WorkflowStep[] | null;
  readonly recording?: WorkflowRecording | null;
  /** The one that the last verified repair replaced. */
  readonly previousRecording?: WorkflowRecording | null;
  readonly executionPreference?: readonly string[];
  /** Labels of the apps that it uses. */
  readonly apps?: readonly string[];
  readonly authoring?: WorkflowAuthoring | null;
  /** Set while it is a draft. */
  readonly authoringDraftId?: string;

  readonly createdAt?: string;
  readonly updatedAt?: string;
  readonly lastRunAt?: string | null;
  readonly runCount?: number;
  readonly pinned?: boolean;
  readonly explicitlySaved?: boolean;
  readonly communitySubmission?: WorkflowSubmission | null;
  readonly billing?: { readonly capability: 'paid_workflow' } | null;

  readonly agentVersion?: string | number;
  readonly agentRevision?: string;
  readonly agentInteraction?: AgentInteraction;
}

/** One skill of a composed workflow. */
export interface WorkflowStep {
  readonly id: string;
  readonly skillId: string;
  readonly name?: string | null;
  /** Values, and bindings: `$inputs.…`, `$steps.ID.…`, and with `forEach` also `$item` and `$index`. */
  readonly inputs: JsonRecord;
  /** A binding to the list that the step is repeated for. */
  readonly forEach?: string;
  /** The step is left out unless the list that `source` binds has this entry. */
  readonly when?: { readonly source: string; readonly includes: string };
  /** That of its skill; never stored. */
  readonly risk?: RiskLevel;
  /** Only in a draft: what its inputs are called. */
  readonly inputLabels?: Readonly<Record<string, string>>;
}

/** What a run asks for. Each property is a JSON Schema, kept as it was written. */
export interface InputSchema {
  readonly type: 'object';
  readonly properties: JsonRecord;
  readonly required: readonly string[];
}

/** How a workflow came of written instructions. */
export interface WorkflowAuthoring {
  readonly schemaVersion: 1;
  readonly revision: number;
  readonly instructions: string;
  /** What the steps do and what they can't, in the AI's words. */
  readonly outcome?: string;
  /** The workflow that was first rewritten. */
  readonly sourceWorkflowId: string | null;
  readonly compiledAt: string;
  /** Digest of the instructions, inputs and steps. */
  readonly definitionHash: string;
  readonly validation: 'not_tested' | 'completed' | 'failed';
  readonly testRunId?: string;
}

export const SUBMISSION_STATUSES = ['submitted', 'approved', 'rejected', 'revoked'] as const;

/** How the review of a workflow stands that was submitted for everyone's use. */
export interface WorkflowSubmission {
  readonly id: string;
  readonly status: (typeof SUBMISSION_STATUSES)[number];
  readonly submittedAt: string | null;
  readonly reviewedAt: string | null;
  readonly publishedAt: string | null;
  readonly reviewNote: string;
}

/** A row of the library. */
export interface LibraryWorkflow extends WorkflowDefinition {
  readonly name: string;
  readonly command: string;
  readonly source: WorkflowSource;
  /** Its recording lacks the action that brings its result about. */
  readonly needsRerecord?: boolean;
}

/** One of the frequent automations: pinned, or saved and run at least twice. */
export interface PromotedWorkflow {
  readonly id: string;
  readonly name: string;
  readonly command: string;
  readonly originalQuery: string | null;
  readonly action?: string;
  readonly domain?: string;
  readonly recorded: boolean;
  /** Where its recording starts. */
  readonly browserStartUrl: string | null;
  /** The page to open for one that has no recording. */
  readonly contextUrl: string | null;
  readonly runCount: number;
  readonly lastRunAt: string | null;
  readonly pinned: boolean;
}

/** A workflow of the catalog, as a shared link shows it. */
export interface PublicWorkflow {
  readonly id: string;
  readonly slug: string;
  readonly name: string;
  readonly description: string;
  readonly domain: string;
  readonly category: string;
  readonly risk: RiskLevel;
  readonly requiresConnectedDomains: readonly string[];
  readonly inputs: InputSchema | null;
  readonly steps: readonly WorkflowStep[] | null;
  readonly executionPreference: readonly string[];
  readonly source: 'default';
}

/** What a page may say of a workflow that it saves or edits. In an edit, what is left out stays. */
export interface WorkflowFields {
  readonly name?: string;
  readonly domain?: string;
  readonly command?: string;
  readonly originalQuery?: string;
  readonly contextUrl?: string | null;
  readonly action?: string;
  /** A stored workflow that does the same. */
  readonly equivalentId?: string;
  readonly risk?: RiskLevel;
  readonly inputs?: Partial<InputSchema> | null;
  readonly steps?: readonly Partial<WorkflowStep>[] | null;
  readonly recording?: Partial<WorkflowRecording> | null;
}

const DRAFT_PREFIX = 'draft-';

/** The id under which a draft is launched, also from another page or after a reload. */
export const draftWorkflowId = (draftId: string) => DRAFT_PREFIX + draftId;

/** Empty for a workflow that is no draft. */
export const draftIdOf = (workflowId: string) =>
  workflowId.startsWith(DRAFT_PREFIX) ? workflowId.slice(DRAFT_PREFIX.length) : '';

/** A recorded automation as its author hands it in for everybody. */
export interface SubmittedAutomation {
  readonly localWorkflowId: string;
  readonly name?: string;
  readonly command?: string;
  readonly originalQuery?: string;
  readonly intent: string;
  readonly domain: string;
  readonly risk: string;
  readonly recording?: unknown;
  readonly verification?: {
    readonly verified: boolean;
    readonly method: string;
    readonly evidenceSummary: string;
  };
  readonly runtimeVersion: string;
}

/** One that was approved, as everybody gets it. */
export interface CommunityAutomation extends Omit<SubmittedAutomation, 'localWorkflowId' | 'verification'> {
  readonly id: string;
  readonly publishedAt: string;
  readonly description?: string;
  readonly billing?: { readonly capability: string };
}

/** How a submission stands, as its author is told. */
export type ToldSubmission = WorkflowSubmission & Pick<SubmittedAutomation, 'localWorkflowId'>;
