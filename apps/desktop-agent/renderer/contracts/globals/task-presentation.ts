import type { TaskExecution } from '#shared/turns/execution.ts';
import type { TaskPresentationContract } from '#shared/turns/history.ts';
import type { AgentBriefDetails, TaskResult, TaskTurnOptions } from '../tasks/task-turn.ts';

export type TaskPresentationKind =
  'approvalRequired' | 'mcpConnection' | 'historyTask' | 'agentTask' | 'websiteQuestion' | 'normalChat';

/** How the page stands: the classes of its root, the route of the result, the words beside the title. */
export interface PresentationInputs {
  readonly classes?: Iterable<string>;
  readonly route?: string;
  readonly status?: string;
}

type Execution = Partial<TaskExecution> | null | undefined;
type Contract = TaskPresentationContract | null | undefined;

export interface ExecutionPresentationInputs extends PresentationInputs {
  readonly execution?: Execution;
}

export interface AgentDetails {
  readonly agentBrief?: AgentBriefDetails | null;
  readonly visibility?: TaskTurnOptions['agentDetails'];
  /** What was known of the task when it was asked: its agent stays, answer after answer. */
  readonly asked?: Execution;
}

/** Which of its few looks a task has, and the record by which it keeps it. */
export interface TaskPresentationGlobal {
  deriveTaskPresentation(inputs: PresentationInputs): TaskPresentationKind;
  /** Which look a task has, where its record decides between some that the page itself cannot tell apart. */
  resolveTaskPresentation(inputs: PresentationInputs & { readonly contract?: Contract }): string;
  createPresentationContract(inputs: ExecutionPresentationInputs): TaskPresentationContract;
  /** The record to keep: what the result says now, or what the task was already. */
  effectivePresentationContract(
    inputs: ExecutionPresentationInputs & { readonly contract?: Contract },
  ): TaskPresentationContract;
  /** The execution with what the task's record knows of its agent and the execution does not. */
  applyPresentationContract(execution: Execution, contract: Contract): Partial<TaskExecution>;
  applyAgentDetails(result: TaskResult, details: AgentDetails): TaskResult;
}
