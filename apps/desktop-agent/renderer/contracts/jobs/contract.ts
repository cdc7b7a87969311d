import type { JsonRecord } from '#shared/checks.ts';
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
type Ask = (question: TaskInputOptions) => Promise<TaskInputAnswer | null>;

/** The questions with which an automation gets a résumé or a schedule. Each gives null when it is dismissed. */
export interface ResumeInputGlobal {
  /** `none` for a user who has no résumé. */
  collect(ask: Ask): Promise<string | null>;
  collectExperience(ask: Ask): Promise<string | null>;
  configureSchedule(ask: Ask, inputs: JsonRecord): Promise<string | null>;
}
