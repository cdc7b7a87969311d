import type { TaskExecution } from '#shared/turns/execution.ts';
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
}
