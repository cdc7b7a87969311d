import type { AreaContract, Done } from '../contracts/area-contract.ts';
import type { TaskHistoryEntry } from '../turns/history.ts';

export interface TasksContract extends AreaContract {
  methods: {
    /** Makes this window the one in which the task asks its questions. */
    claimTaskSession(taskId: string, options: { readonly privateSession: boolean }): Done | null;
    /** Tells the other windows how a task stands that this one runs. */
    publishTaskState(taskId: string, state: unknown): Done;
    /** Tells them what the task waits for; null once it waits no more. A draft only fills the same question in. */
    publishTaskInteraction(
      taskId: string,
      interaction: unknown,
      options?: { readonly draftEpoch?: number },
    ): Done;
    /** Answers what a task asks that another window runs. */
    submitTaskInteraction(taskId: string, answer: unknown): Done | null;
  };
  events: {
    /** What was answered in another window. */
    taskInteractionSubmit: { readonly taskId: string; readonly result: unknown };
    /** How a task stands that another window runs. */
    taskState: {
      readonly taskId: string;
      readonly state?: { readonly snapshot?: Partial<TaskHistoryEntry> };
    };
    /** The id of the task to show. */
    openTask: string;
  };
}
