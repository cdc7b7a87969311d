import type { TaskExecution } from '#shared/turns/execution.ts';
import type { AgentBriefDetails, TaskResult, TaskTurnOptions } from '../features/task-turn.ts';
import type { TaskPresentationContract } from './task-tabs.ts';

export interface PresentationInputs {
  readonly classes?: Iterable<string>;
  readonly route?: string;
  readonly status?: string;
}

type Execution = Partial<TaskExecution> | null | undefined;

/** Which of its few looks a task has, and the record by which it keeps it. */
export interface TaskPresentationGlobal {
  deriveTaskPresentation(inputs: PresentationInputs): string | undefined;
  resolveTaskPresentation(
    inputs: PresentationInputs & { readonly contract?: TaskPresentationContract | null },
  ): string | undefined;
  createPresentationContract(
    inputs: PresentationInputs & { readonly execution?: Execution },
  ): TaskPresentationContract | undefined;
  effectivePresentationContract(
    inputs: PresentationInputs & {
      readonly contract?: TaskPresentationContract | null;
      readonly execution?: Execution;
    },
  ): TaskPresentationContract | undefined;
  /** The execution with what the task's record knows of its agent and the execution does not. */
  applyPresentationContract(
    execution: Execution,
    contract: TaskPresentationContract | null | undefined,
  ): Partial<TaskExecution> | undefined;
  applyAgentDetails(
    result: TaskResult,
    details: {
      readonly agentBrief?: AgentBriefDetails | null;
      readonly visibility?: TaskTurnOptions['agentDetails'];
    },
  ): TaskResult | undefined;
}
