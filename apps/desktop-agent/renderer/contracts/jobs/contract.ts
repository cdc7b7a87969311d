import type { PendingGlobal } from '../pending.ts';
import type { JobSearchChatFeature } from './job-search-chat.ts';

/** The job-search agent. */
export interface JobsContract {
  features: {
    jobSearchChat: JobSearchChatFeature;
  };
  globals: {
    readonly OrvanResumeInput: PendingGlobal;
  };
}
