import type { AreaContract, Done, Ok } from '../contracts/area-contract.ts';
import type { FormInspection } from '../documents/contract.ts';
import type { FormEvidence } from '../web/form-evidence.in-page.ts';
import type {
  JobSearchChatReply,
  JobSearchChatRequest,
  JobSearchInputs,
  JobSearchProgress,
  JobSearchScheduleStore,
  JobSearchState,
  ResumeSummary,
} from './job-search.ts';
import type { JobSearchCadence, JobSearchTiming } from './job-search-controls.ts';

export interface JobsContract extends AreaContract {
  routes: {
    /** One turn of the conversation. Asked for as a stream, the reply comes as the `result` of the last record. */
    'POST /api/job-search/chat': {
      body: JobSearchChatRequest;
      progress: JobSearchProgress;
      result: JobSearchChatReply | { type: 'result'; result: JobSearchChatReply } | { type: 'error' };
    };
    /**
     * When the search runs by itself. With `taskId` also what the person looks for in that conversation, if they have
     * said.
     */
    'GET /api/job-search/schedule?': {
      query: 'taskId';
      result: Ok<JobSearchScheduleStore & { inputs: JobSearchInputs | null }>;
    };
    'POST /api/job-search/schedule': {
      body: JobSearchInputs & JobSearchTiming & { cadence: JobSearchCadence };
      result: Ok<JobSearchScheduleStore>;
    };
    'POST /api/job-search/notifications/ack': { body: { taskId: string }; result: Done };
    /** The current résumé, or with `view=1` the one that `id` names, with its text. */
    'GET /api/job-search/resume?': {
      query: 'id' | 'view';
      result: Ok<{ resume: (ResumeSummary & { text?: string }) | null }>;
    };
    /** Saves a résumé. `content` is the bytes, or their base64. */
    'POST /api/job-search/resume?': {
      body: { filename: string; content: Uint8Array | string };
      result: Ok<{ resume: ResumeSummary }>;
    };
    'POST /api/job-search/form-inspection': {
      body: FormEvidence;
      result: Ok<{ application: FormInspection }>;
    };
  };
  execution: {
    jobSearchState?: Partial<JobSearchState> | null;
    resultLayout?: string;
  };
}
