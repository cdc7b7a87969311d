import type {
  JobSearchChatReply,
  JobSearchChatRequest,
  JobSearchState,
  PreferenceField,
} from '#shared/jobs/job-search.ts';
import type { JobSearchTiming } from '#shared/jobs/job-search-controls.ts';
import type { DialogOperations } from '../core/operations.ts';
import type { ApiGlobal } from '../globals/api.ts';
import type { TaskInteractionOwner } from '../tasks/conversation/task-output.ts';
import type { TaskSessionSnapshot } from '../tasks/task-session.ts';
import type { TaskResult, TaskTurnOptions } from '../tasks/task-turn.ts';

/** The guided conversation of the agent that looks for jobs. */
export interface JobSearchChatFeature {
  createController(page: JobSearchChatSources): JobSearchChatController;
  /** Draws a state with its controls. Null clears them. */
  render(view: JobSearchView | null, options?: { readonly preservePreferences?: boolean }): void;
}

export interface JobSearchChatSources {
  readonly task: {
    capture(): TaskInteractionOwner;
    isCurrent(owner: TaskInteractionOwner): boolean;
    snapshot(): Pick<TaskSessionSnapshot, 'currentTaskId'>;
    /** Whether a turn of the task still runs. */
    hasPendingTurn(taskId: string): boolean;
    /** Of the task on screen. */
    isPrivate(): boolean;
  };
  readonly chat: {
    request(
      body: JobSearchChatRequest,
      onProgress: (text: string) => void,
      options: { readonly signal?: AbortSignal; readonly headers: Readonly<Record<string, string>> },
    ): Promise<JobSearchChatReply>;
    renderStreamDelta(text: string, agentName: string): void;
    runTurn(message: string, options: TaskTurnOptions): Promise<unknown>;
  };
  readonly api: Pick<ApiGlobal, 'json'>;
  readonly openDialog: DialogOperations['openOrvanDialog'];
}

export interface JobSearchTurnOptions {
  readonly signal?: AbortSignal;
  readonly onAnswerDelta?: (text: string, agentName?: string) => void;
  readonly userMessageId?: string;
}

export interface JobSearchChatController {
  /** One turn of the current task's conversation. Fails only when the signal aborts. */
  request(body: JobSearchChatRequest, options?: JobSearchTurnOptions): Promise<TaskResult>;
  /** Nothing clears what is shown. */
  render(state: unknown, options?: { readonly statusOverride?: string }): void;
  /** What a task shows until the first answer is there. */
  pendingExecution(): NonNullable<TaskResult['execution']>;
}

export type ChoiceDetails = { readonly scheduleOptions?: JobSearchTiming; readonly resumeId?: string };

/** A state, and what the user can do about it. Whatever fails does so with words for them. */
export interface JobSearchView {
  readonly taskId: string;
  readonly isPrivate: boolean;
  readonly state: Partial<JobSearchState> & { readonly scheduleError?: boolean };
  readonly statusOverride?: string;
  onChoice(choice: string, label: string, details?: ChoiceDetails): Promise<unknown>;
  /** `shown` is the text that the person began from: it may have changed since. */
  onSave(field: PreferenceField, value: string | readonly string[], shown?: string): Promise<unknown>;
  onUpload(file: File): Promise<unknown>;
  /** `view_resume`, or whatever changes the background. */
  onAction(action: string): Promise<unknown>;
}
