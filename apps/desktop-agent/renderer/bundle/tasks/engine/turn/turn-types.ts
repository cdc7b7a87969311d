import type { TaskExecution } from '#shared/turns/execution.ts';
import type { TaskPresentationContract } from '#shared/turns/history.ts';
import type { HeldTask } from '../../../../contracts/globals/task-tabs.ts';
import type { TaskOutput } from '../../../../contracts/tasks/conversation/task-output.ts';
import type { TaskExecutionController } from '../../../../contracts/tasks/task-execution-controller.ts';
import type {
  ExecutionScopeEntry,
  LaunchLease,
  WorkspaceTurn,
} from '../../../../contracts/tasks/task-session.ts';
import type {
  AgentBriefDetails,
  TaskResult,
  TaskTurnOptions,
} from '../../../../contracts/tasks/task-turn.ts';
import type { TurnPage } from './turn-page.ts';

/** A turn that has its place, in the task on screen or in a new one, but is not shown yet. */
export interface PlacedTurn {
  readonly message: string;
  readonly options: TaskTurnOptions;
  /** The message as it is shown, without secrets. */
  readonly displayText: string;
  readonly isFollowUp: boolean;
  readonly execution: Partial<TaskExecution> | null;
  readonly contract: TaskPresentationContract | null;
  /** The agent that introduces itself beside the task. */
  readonly brief: AgentBriefDetails | null;
  readonly page: TurnPage;
  readonly privateSession: boolean;
  readonly epoch: number;
  readonly lease: LaunchLease | null;
}

/** A turn that holds its task. */
export interface RunningTurn extends PlacedTurn {
  readonly taskId: string;
  readonly turnId: string;
  /** The task as it stood when the turn began. */
  readonly entry: HeldTask;
  readonly working: TaskResult;
  /** The site that the page belongs to. */
  readonly siteUrl: string | null;
  readonly output: TaskOutput | null;
  readonly scope: ExecutionScopeEntry;
  readonly record: WorkspaceTurn;
  readonly persisted: Promise<unknown>;
}

/** What the steps of a turn need of the controller around them. */
export type TurnParts = Pick<
  TaskExecutionController,
  | 'redactSensitiveMessage'
  | 'setTaskAgentName'
  | 'workingTaskResult'
  | 'stoppedTaskResult'
  | 'setWorkspaceGenerationRunning'
  | 'syncWorkspaceGenerationControl'
  | 'workspaceTurnFailure'
  | 'runUiRecoverySteps'
  | 'prepareBrowserForResult'
  | 'renderResult'
>;
