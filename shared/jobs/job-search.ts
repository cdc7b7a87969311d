import type { FoundJob } from '../ai/replies/forms.ts';
import type { JsonRecord, UnreadMembers } from '../checks.ts';
import type { JobCandidate } from './job-candidates.ts';
import type { JobSearchMessage } from './job-search-context.ts';
import type { JobSearchCadence, JobSearchControls, JobSearchTiming } from './job-search-controls.ts';
import type { PresentationStage } from './job-search-presentation.ts';
import type { GovernedChoice, TransitionStage } from './job-search-workflow.ts';

/** What a search starts from. */
export interface JobSearchInputs {
  /** `none` for a background that was typed. */
  readonly resumeId?: string;
  readonly experience?: string;
  /** All wishes in one text. */
  readonly preferences?: string;
  readonly roles?: readonly string[];
  readonly locations?: readonly string[];
  /** What goes with the roles and locations. Even the empty text says that the wishes come in parts. */
  readonly preferencesExtra?: string;
  readonly linkedinUrl?: string;
}

export type PreferenceField = 'roles' | 'locations' | 'preferencesExtra' | 'experience' | 'linkedinUrl';

export interface JobLead
  extends JobCandidate,
    UnreadMembers<Pick<FoundJob, 'location' | 'salary' | 'experienceRequired'>> {
  /** From 0 to 100; null when nobody has compared the job with the background. */
  readonly score: number | null;
}

export interface SourceCoverage {
  readonly source: string;
  readonly available: boolean;
  readonly candidates: number;
}

/** How far a search has come. */
export type JobSearchProgress =
  | { readonly phase: 'profile' }
  | {
      readonly phase: 'source';
      readonly source: string;
      readonly status: 'searching' | 'completed' | 'unavailable';
    };

export interface JobSearchSchedule extends JobSearchInputs, JobSearchTiming {
  readonly cadence: JobSearchCadence;
  /** The conversations whose wishes it follows: the one in which it was made, and the one of its last results. */
  readonly followedTasks?: readonly string[];
  /** ISO times. */
  readonly nextRunAt: string | null;
  readonly lastRunAt: string | null;
  /** Changes with every save by the user. */
  readonly revision: string;
  /** The task that shows the last result. */
  readonly lastTaskId: string | null;
  readonly pausedReason?: 'insufficient_credits' | 'background_required';
}

export interface ScheduleNotification {
  readonly taskId: string;
  readonly status: 'completed' | 'failed';
  /** No job was found. */
  readonly isEmpty?: boolean;
  readonly createdAt: string;
}

export interface JobSearchScheduleStore {
  readonly version: number;
  readonly schedule: JobSearchSchedule | null;
  /** The oldest first. */
  readonly notifications: readonly ScheduleNotification[];
}

export interface ResumeSummary {
  readonly id: string;
  readonly filename: string;
  readonly savedAt?: string;
}

/** The whole conversation so far. The page keeps it and sends it back with the next turn. */
export interface JobSearchState {
  /** The page adds two of its own: while a turn runs, and after one that failed. */
  readonly stage: PresentationStage | 'searching';
  readonly inputs: JobSearchInputs;
  readonly presentation?: JobSearchControls;
  readonly conversation?: readonly JobSearchMessage[];
  /** The current one, as it was when the conversation began. */
  readonly resume?: ResumeSummary | null;
  readonly schedule?: JobSearchSchedule | null;
  /** A schedule that waits for the user's yes. */
  readonly cadence?: JobSearchCadence;
  readonly scheduleOptions?: JobSearchTiming;
  readonly scheduleReturnStage?: TransitionStage;
  /** Of the last search. */
  readonly jobCount?: number;
  readonly unverifiedJobs?: readonly JsonRecord[];
  readonly unverifiedJobsShown?: boolean;
  readonly searchDiagnostics?: JsonRecord;
  /** The request to send again, after one that failed. */
  readonly retryRequest?: JobSearchChatRequest;
  /** Nothing of the conversation is there yet. */
  readonly initializing?: boolean;
}

/** One turn of the user's. Without a state it opens the conversation. */
export interface JobSearchChatRequest {
  readonly state?: Partial<JobSearchState>;
  readonly message?: string;
  readonly choice?: GovernedChoice | 'retry';
  readonly scheduleOptions?: JobSearchTiming;
  readonly preferenceUpdates?: Pick<JobSearchInputs, PreferenceField>;
  readonly resumeId?: string;
  readonly taskId?: string;
}

export interface JobSearchChatReply {
  readonly ok: boolean;
  readonly status: 'completed' | 'needs_input' | 'blocked';
  readonly assistantMessage: string;
  readonly execution: {
    readonly ok?: boolean;
    readonly action: 'job_search_chat';
    readonly agentName: string;
    readonly presentation: 'conversation';
    readonly resultLayout?: 'job_search_results';
    readonly jobSearchState: JobSearchState;
  };
}

/** The limits that the service sets for a search. */
export interface JobSearchRuntimePolicy {
  readonly resultLimit: number;
  readonly candidateLimit: number;
  readonly potentialMatchLimit: number;
  readonly adviceLimit: number;
  readonly adviceWordLimit: number;
  /** No domain stands for the companies' own pages. */
  readonly sources: readonly { readonly name: string; readonly domain: string | null }[];
  readonly rankingWeights: readonly [number, number, number];
}
