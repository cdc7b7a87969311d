import type { JsonRecord } from '#shared/checks.ts';
import type { JobSearchChatReply, JobSearchChatRequest } from '#shared/jobs/job-search.ts';
import type { ApiRequest } from '../globals/api.ts';
import type { TaskInputAnswer, TaskInputOptions } from '../tasks/answers/task-input.ts';
import type { JobSearchChatFeature } from './job-search-chat.ts';

/** The job-search agent. */
export interface JobsContract {
  features: {
    jobSearchChat: JobSearchChatFeature;
  };
  globals: {
    readonly OrvanResumeInput: ResumeInputGlobal;
  };
}

/** Asks one question; null when the user dismisses it. */
export type Ask = (question: TaskInputOptions) => Promise<TaskInputAnswer | null>;

/** What can be asked of the job search without its conversation on screen. */
export interface ResumeInputGlobal {
  /**
   * One turn of the conversation. Never fails: whatever goes wrong becomes a reply from which the same request can be
   * sent again. `onProgress` gets all that there is to say so far.
   */
  requestChat(
    request: ApiRequest,
    body?: JobSearchChatRequest,
    onProgress?: (text: string) => void,
    signal?: AbortSignal,
  ): Promise<JobSearchChatReply>;
  /** The questions with which an automation gets a résumé or a schedule. Each gives null when it is dismissed. */
  collect(ask: Ask): Promise<string | null>;
  collectExperience(ask: Ask, value?: string): Promise<string | null>;
  configureSchedule(ask: Ask, inputs: JsonRecord): Promise<string | null>;
  /** Shows the result of the last search that ran by itself, if there is one. */
  openLatest(openTask: (taskId: string) => unknown, ask: Ask): Promise<void>;
  /** Tells the user of searches that ran by themselves, until what it returns is called. */
  startNotifications(): () => void;
}
