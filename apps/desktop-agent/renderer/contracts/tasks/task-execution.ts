import type { AnswerSource } from '#shared/turns/history.ts';
import type { PlanStep } from '#shared/turns/result.ts';
import type { ExecutionScopes } from '../globals/task-execution-scopes.ts';
import type { TaskTabCollection, TaskTabSession } from '../globals/task-tabs.ts';
import type { WorkspaceState } from '../globals/workspace-state.ts';
import type { SurfaceStore } from '../surface-state.ts';
import type { SurfaceControls } from '../surfaces.ts';
import type { BrowserExecutionStatusFeature } from '../tabs/chrome/toolbar.ts';
import type { PlanFeature } from './answers/result-features.ts';
import type { TaskInputFeature } from './answers/task-input.ts';
import type { TaskExecutionCollaborators } from './task-execution-collaborators.ts';
import type { TaskExecutionController } from './task-execution-controller.ts';
import type {
  PreTaskLaunch,
  TaskPhase,
  TaskPresentationFlags,
  TaskSessionResources,
  TaskSessionState,
  TaskViewHandles,
} from './task-session.ts';
import type { TaskResult, TaskTurnOptions } from './task-turn.ts';

export interface TaskPhaseSources {
  readonly taskTabs: Pick<TaskTabCollection, 'get'>;
  readonly executionScopes: Pick<ExecutionScopes, 'current'>;
  readonly workspaceTurns: TaskSessionResources['workspaceTurns'];
}

/** Follow-ups typed while a task works; they run one after another, also while the person is elsewhere. */
export interface QueuedFollowUp {
  readonly message: string;
  readonly options: TaskTurnOptions;
  /** On its page something waits for the person's approval, and would be lost. */
  readonly awaitsDecision?: boolean;
  /** An agent had only been opened: what it greets with is a question to which this is the answer. */
  readonly answersGreeting?: boolean;
}

export interface FollowUpQueue {
  enqueue(taskId: string, message: string, options?: TaskTurnOptions, awaitsDecision?: boolean): boolean;
  drain(taskId?: string | null): boolean;
  /** Holds up other windows until `ask` has settled, which learns whether one of them does so already. */
  askAlone(taskId: string, ask: (isTaken: boolean) => Promise<unknown>): Promise<unknown>;
  /** What waits for the task, oldest first. */
  waiting(taskId: string): readonly QueuedFollowUp[];
  /** The agent has asked something since, and that is to be answered first. */
  waitsForAnswer(taskId: string): boolean;
  /** What waits, and none of it is sent. */
  takeBack(taskId: string): readonly QueuedFollowUp[];
  /** It was the answer to a question, which has it. */
  drop(taskId: string, message: string): void;
  dispose(): void;
}

export interface FollowUpQueueSources {
  readonly task: {
    readonly currentId: () => string | null;
    /** False while a page covers the current task: its conversation on the page may then be out of date. */
    readonly isShown: () => boolean;
    readonly isWorking: (taskId: string) => boolean;
    /** Whether a step of it waits for approval. */
    readonly isUndecided: (taskId: string) => boolean;
    /** Whether an agent was opened in it, and has not said anything yet. */
    readonly isBeforeGreeting: (taskId: string) => boolean;
    readonly session: (taskId: string) => TaskTabSession | null;
    /** How its last turn ended. */
    readonly result: (taskId: string) => TaskResult | null;
  };
  readonly turn: { readonly run: (message: string, options?: TaskTurnOptions) => Promise<unknown> };
  readonly view: { readonly queued: (count: number) => void; readonly running: (count: number) => void };
}

export interface PlanPresentationSources {
  readonly app: Element | null;
  readonly browserStatus: Pick<BrowserExecutionStatusFeature, 'setText'>;
  readonly surface: SurfaceStore<SurfaceControls['task-result']>;
  readonly plan: Pick<PlanFeature, 'render'>;
}

export interface PlanPresentation {
  render(steps: readonly PlanStep[], options?: { readonly status?: string }): void;
  /** The plan drawn last. */
  steps(): readonly PlanStep[];
}

export interface TaskPhaseBinding {
  readonly session: TaskSessionState;
  readonly taskTabs: TaskTabCollection;
  readonly workspace: WorkspaceState;
  readonly input?: Pick<TaskInputFeature, 'describe' | 'subscribe'>;
  readonly app: Element | null;
  readonly getPhaseSnapshot: (taskId: string | null) => TaskPhase;
}

export interface AccountIdentity {
  readonly verified?: boolean;
  readonly primaryEmail?: string | null;
  readonly candidateEmail?: string | null;
}

export interface BillingResultSources {
  readonly isAskBillingResult: (result: TaskResult) => boolean;
  readonly loadAccountIdentity: () => Promise<AccountIdentity | null>;
  readonly assistantTurnErrorMessage: (error: unknown, account?: AccountIdentity | null) => string;
}

/** Small rules over results. */
export interface ResultPolicy {
  approvalPreparationStatus(execution: TaskResult['execution']): string;
  compactResultMessage(message: string, title: string): string;
  executionBrowserEvidenceUrl(execution: TaskResult['execution']): string;
  isRedundantResultVerificationStep(step: { readonly title?: string; readonly detail?: string }): boolean;
  isStructuredMovieRecommendation(result: TaskResult): boolean;
  isTypedActionRetryResult(result: TaskResult): boolean;
  normalizedAnswerSources(sources: unknown): readonly AnswerSource[];
  resultHasMeaningfulProof(result: TaskResult): boolean;
  resultPreviewForProof(execution: TaskResult['execution']): unknown;
}

/** What the page needs to run tasks: the session it shows, its phases, and the controller of its turns. */
export interface TaskExecutionFeature extends PreTaskLaunch {
  createState(): TaskSessionState;
  createView(page: Document): TaskViewHandles;
  createController(collaborators: TaskExecutionCollaborators): TaskExecutionController;
  bindDraftPresentation(binding: {
    readonly state: TaskSessionState;
    readonly app: Element | null;
  }): () => void;
  /** The classes of the app element that show a task's flags. */
  readonly presentationClasses: readonly string[];
  setTaskPresentation(
    session: TaskSessionState,
    app: Element | null,
    flags: Partial<TaskPresentationFlags>,
    taskId?: string | null,
  ): boolean;
  taskHasPendingTurn(taskId: string | null, sources: TaskPhaseSources): boolean;
  taskPhaseSnapshot(taskId: string | null, sources: TaskPhaseSources): TaskPhase;
  createFollowUpQueue(sources: FollowUpQueueSources): FollowUpQueue;
  createPlanPresentation(sources: PlanPresentationSources): PlanPresentation;
  /** Keeps the page's look in step with the phase of the task on screen. Gives what ends it. */
  bindSelectedTaskPhasePresentation(binding: TaskPhaseBinding): () => void;
  createBillingResultResolver(sources: BillingResultSources): (result: TaskResult) => Promise<TaskResult>;
  readonly resultPolicy: ResultPolicy;
}
