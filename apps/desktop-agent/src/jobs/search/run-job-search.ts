// One search, whoever asks for it: from the person's background and wishes to a list of jobs.

import { interpolateAgentText } from '#shared/agent-text.ts';
import type { AIOperationFacts } from '#shared/ai/operations.ts';
import type { AIReply } from '#shared/ai/replies/replies.ts';
import type { KnownAgentId } from '#shared/catalog/known-ids.ts';
import {
  isFilledText,
  isOneOf,
  isRandomUuid,
  type JsonRecord,
  listOf,
  membersOf,
  textOf,
} from '#shared/checks.ts';
import { errorCode } from '#shared/coded-error.ts';
import { jobResearchRows } from '#shared/jobs/job-candidates.ts';
import type {
  JobLead,
  JobSearchInputs,
  JobSearchProgress,
  JobSearchRuntimePolicy,
  SourceCoverage,
} from '#shared/jobs/job-search.ts';
import type { JobSearchPresentation } from '#shared/jobs/job-search-presentation.ts';
import type { ResumeCapability } from '#shared/policy/resume-request.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import {
  describedBackgroundStrengths,
  getResume,
  MAX_RESUME_EVIDENCE_CHARS,
  type ResumeStrength,
  resumeEvidenceDocument,
  verifiedResumeStrengths,
} from '../../documents/contract.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import type { RuntimePolicy } from '../../hosted/ai/call/runtime-policy.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import { withAgentAIContext } from '../../hosted/ai/scope/agent-context.ts';
import type { TaskOutcome } from '../../hosted/credits/settlements.ts';
import type { TaskBilling } from '../../hosted/credits/task-billing.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';
import {
  composeJobSearchPreferences,
  normalizeJobSearchPreferences,
  type PolicyReader,
  requireJobSearchPresentation,
  requirePreferenceLimits,
  selectedResumeId,
} from '../preferences.ts';
import {
  analysisKey,
  type Candidate,
  findProfile,
  type ReusableProfile,
  saveProfile,
} from './candidate-profile.ts';
import { type FailureFacts, failureFacts, jobLeads, researchJobSources } from './research-jobs.ts';
import { formatJobSearchResults } from './results-markdown.ts';

export const JOB_SEARCH_AGENT = 'orvanta.job_search' satisfies KnownAgentId;
const BILLED_AS = 'agent.orvanta.job_search';

export interface JobSearchTools {
  /** The profile's folder. */
  readonly rootDir: string;
  readonly productPolicy: PolicyReader;
  readonly billing: Pick<TaskBilling, 'billTask'>;
  readonly ai: Pick<
    HostedAI,
    | 'getRuntimePolicy'
    | 'extractPageEntitiesWithAI'
    | 'researchJobListingsWithAI'
    | 'interpretJobSearchTurnWithAI'
    | 'suggestResumeImprovementsWithAI'
  >;
}

type SearchStage = 'profile' | 'research' | 'results';

export interface FoundResult {
  readonly ok: true;
  readonly stage: 'results';
  readonly reason: 'results_returned' | 'no_matches';
  readonly message: string;
  readonly output: {
    readonly jobs: readonly JobLead[];
    readonly unverifiedJobs: readonly JsonRecord[];
    readonly markdown: string;
    /** ISO time. */
    readonly checkedAt: string;
    readonly unresolved: readonly string[];
    readonly coverage: readonly SourceCoverage[];
    readonly researchedListingCount: number;
    readonly candidateCount: number;
    readonly excluded: {
      readonly closed: number;
      readonly unknown: number;
      readonly reasons: Readonly<Record<string, number>>;
    };
    readonly resumeId: string | null;
  };
}

export interface FailedSearch {
  readonly ok: false;
  readonly stage: SearchStage;
  readonly reason: Reason;
  /** Fit to show. */
  readonly message: string;
  readonly needsUserInput?: true;
  readonly missingFields?: string[];
  readonly code?: string;
  readonly requestId?: string;
}

export type JobSearchResult = FoundResult | FailedSearch;

export interface JobSearchOptions {
  /** For the logs. */
  readonly taskId?: string | null;
  readonly onProgress?: (progress: JobSearchProgress) => void;
}

/** Every reason for which a search ends without a result is a result itself; only what nobody expects is thrown. */
export type RunJobSearch = (inputs: JobSearchInputs, options?: JobSearchOptions) => Promise<JobSearchResult>;

/** Ends a search with that result. */
class SearchEnded extends Error {
  readonly result: FailedSearch;
  constructor(result: FailedSearch) {
    super(result.message);
    this.result = result;
  }
}

function end(stage: SearchStage, reason: Reason, message: string, more: Partial<FailedSearch> = {}): never {
  throw new SearchEnded({ ok: false, stage, reason, message, ...more });
}

const NO_SETTINGS = 'Job Search settings are unavailable. Please try again.';
const OUT_OF_CREDITS = [
  'CREDITS_INSUFFICIENT',
  'CREDITS_RECONCILIATION_REQUIRED',
  'CREDITS_RECONCILIATION_PENDING',
  'BILLING_COMPLETION_PENDING',
];

export function createJobSearchRun(tools: JobSearchTools): RunJobSearch {
  const { rootDir, productPolicy, billing, ai } = tools;

  return (inputs, options = {}) => {
    const { taskId = null } = options;
    let stage: SearchStage = 'profile';
    const enter = (next: SearchStage) => {
      stage = next;
    };

    async function run(): Promise<JobSearchResult> {
      try {
        const result = await withAgentAIContext(
          JOB_SEARCH_AGENT,
          () => search(inputs, options, enter).catch(resultOfEnd),
          { inherit: true },
        );
        runtimeLog.event({ event: 'job_search_outcome', taskId, ...searchOutcome(result) });
        return result;
      } catch (thrown) {
        const error = thrown instanceof Error ? thrown : new Error('Job Search could not finish.');
        const jobSearchOutcome = failureOutcome(error, stage);
        const { reason } = jobSearchOutcome;
        runtimeLog.event({ event: 'job_search_outcome', taskId, stage, reason }, 'warn');
        throw Object.assign(error, { jobSearchOutcome });
      }
    }

    return billing.billTask(BILLED_AS, run, {
      agentId: JOB_SEARCH_AGENT,
      outcome: searchOutcome,
      failureOutcome: (error) => failureOutcome(error, stage),
    });
  };

  async function search(
    inputs: JobSearchInputs,
    { taskId = null, onProgress = () => {} }: JobSearchOptions,
    enter: (stage: SearchStage) => void,
  ): Promise<FoundResult> {
    const begun = performance.now();
    const presentation = presentationOrEnd();
    const { copy } = presentation;
    onProgress({ phase: 'profile' });
    const candidate = await findCandidate(inputs, presentation);
    const limits = requirePreferenceLimits(productPolicy);
    const normalized = normalizeJobSearchPreferences(inputs, limits);
    const preferences = composeJobSearchPreferences(inputs, limits);
    if (!preferences) {
      const missing = { needsUserInput: true as const, missingFields: ['preferences'] };
      end('profile', 'preferences_required', copy.preferencesRequired, missing);
    }
    const { revision, jobSearch } = await runtimePolicy(presentation);
    const key = analysisKey(candidate, preferences, revision);
    const profile =
      (await findProfile(rootDir, candidate, key)) ??
      (await analyse(candidate, preferences, presentation, taskId));
    await saveProfile(rootDir, candidate, key, { ...profile, preferences, normalized, inputs });

    enter('research');
    const researchBegun = performance.now();
    const { strengths: mostStrengths } = productPolicy.requireFeatureProductPolicy('resumeProcessing');
    const { data, coverage } = await research(
      {
        strengths: profile.strengths
          .slice(0, mostStrengths)
          .map(({ name, context }) => ({ name: textOf(name), context: textOf(context) })),
        roles: normalized.roles,
        locations: normalized.locations,
        preferences: normalized.extra,
      },
      presentation,
      onProgress,
    );

    enter('results');
    const listingCount = jobResearchRows(data).length;
    const jobs = jobLeads(data, jobSearch.resultLimit);
    const checkedAt = new Date().toISOString();
    runtimeLog.event({
      event: 'job_search_diagnostics',
      taskId,
      durationMs: Math.round(performance.now() - begun),
      researchDurationMs: Math.round(performance.now() - researchBegun),
      researchedListingCount: listingCount,
      candidateCount: jobs.length,
      potentialMatchCount: 0,
      resultCount: jobs.length,
      closedCount: 0,
      unknownCount: 0,
      checkedAt,
    });
    const sources = jobSearch.sources.map(({ name }) => name);
    const markdown = formatJobSearchResults(requireJobSearchPresentation(productPolicy), {
      jobs,
      listingCount,
      sources,
      checkedAt,
    });
    return {
      ok: true,
      stage: 'results',
      reason: jobs.length > 0 ? 'results_returned' : 'no_matches',
      message: markdown,
      output: {
        jobs,
        unverifiedJobs: [],
        markdown,
        checkedAt,
        unresolved: listOf(data.unresolved)
          .map((item) => membersOf(item).reason)
          .filter((reason) => isFilledText(reason)),
        coverage,
        researchedListingCount: listingCount,
        candidateCount: jobs.length,
        excluded: { closed: 0, unknown: 0, reasons: {} },
        resumeId: candidate.resume?.id ?? null,
      },
    };
  }

  function presentationOrEnd(): JobSearchPresentation {
    try {
      return requireJobSearchPresentation(productPolicy);
    } catch {
      return end('profile', 'policy_unavailable', NO_SETTINGS);
    }
  }

  async function findCandidate(inputs: JobSearchInputs, { copy }: JobSearchPresentation): Promise<Candidate> {
    const resumeId = selectedResumeId(inputs);
    const resume = resumeId ? await getResume(rootDir, resumeId) : null;
    const ask = { needsUserInput: true } as const;
    if (resumeId && !resume) {
      const missing = { ...ask, missingFields: ['resumeId'] };
      end('profile', 'resume_unavailable', copy.selectedResumeUnavailable, missing);
    }
    const text = resume?.text ?? inputs.experience?.trim() ?? '';
    const { textChars } = productPolicy.requireFeatureProductPolicy('resumeProcessing');
    if (!text) {
      const missing = { ...ask, missingFields: ['experience'] };
      end('profile', 'background_required', copy.experienceRequired, missing);
    }
    const limit = textChars.toLocaleString();
    const tooLong = interpolateAgentText(copy.experienceTooLong, { limit });
    if (text.length > Math.min(MAX_RESUME_EVIDENCE_CHARS, textChars)) {
      end('profile', 'background_too_long', tooLong);
    }
    try {
      return { resume, text, evidence: resumeEvidenceDocument(text, productPolicy) };
    } catch {
      return end('profile', 'background_too_long', tooLong, ask);
    }
  }

  async function runtimePolicy({
    copy,
  }: JobSearchPresentation): Promise<RuntimePolicy & { readonly jobSearch: JobSearchRuntimePolicy }> {
    const policy = await ai.getRuntimePolicy({ agentId: JOB_SEARCH_AGENT }).catch(() => null);
    if (policy?.jobSearch) return { ...policy, jobSearch: policy.jobSearch };
    throwIfRequestCancelled();
    return end('profile', 'policy_unavailable', copy.runtimePolicyUnavailable);
  }

  /**
   * Finds out the person's strengths. A résumé needs some that its text proves. What the person typed is
   * taken at its word.
   */
  async function analyse(
    { resume, evidence }: Candidate,
    request: string,
    { copy }: JobSearchPresentation,
    taskId: string | null,
  ): Promise<ReusableProfile> {
    const page = { title: resume ? 'Resume' : 'Professional background', visibleText: evidence.text };
    const analysis = await ai
      .extractPageEntitiesWithAI({
        capability: 'job_search.profile' satisfies ResumeCapability,
        request,
        page,
      })
      .catch((error: unknown): AIReply<'extractPageEntitiesWithAI'> => {
        throwIfRequestCancelled();
        if (errorCode(error) === 'REQUEST_CANCELLED') throw error;
        const facts = failureFacts(error);
        const event = 'job_search_profile_analysis_unavailable';
        runtimeLog.event({ event, taskId, status: facts.status ?? null }, 'warn');
        return { ok: false, ...facts };
      });

    const { status, code, requestId } = failureFacts(analysis);
    const isDone = analysis.ok === true;
    if (!isDone && status === 402) {
      end('profile', 'credits_unavailable', copy.creditsUnavailable, { code, requestId });
    }
    if (!isDone && isOneOf(status, [401, 403, 429])) {
      end('profile', 'profile_analysis_unavailable', copy.profileAnalysisUnavailable, { code, requestId });
    }
    const { entities, contactProfile } = membersOf(analysis.data);
    let strengths: readonly ResumeStrength[] = verifiedResumeStrengths(entities, evidence);
    if (strengths.length === 0 && !resume) strengths = describedBackgroundStrengths(evidence);
    const ask = { needsUserInput: true } as const;
    if (resume && !isDone) {
      const facts = { ...ask, code, requestId };
      end('profile', 'profile_analysis_unavailable', copy.profileAnalysisUnavailable, facts);
    }
    if (strengths.length === 0) {
      end('profile', 'resume_analysis_unverified', copy.profileEvidenceUnverified, ask);
    }
    return { strengths, contactProfile: listOf(contactProfile) };
  }

  async function research(
    candidateProfile: AIOperationFacts<'researchJobListingsWithAI'>['candidateProfile'],
    { copy }: JobSearchPresentation,
    onProgress: (progress: JobSearchProgress) => void,
  ) {
    const outcome = await researchJobSources(ai.researchJobListingsWithAI, { candidateProfile }, onProgress);
    throwIfRequestCancelled();
    const { ok, status, code, requestId } = outcome;
    if (!ok) {
      const facts = { code, requestId };
      if (status === 402 || isOneOf(code, OUT_OF_CREDITS)) {
        end('research', 'credits_unavailable', copy.creditsUnavailable, facts);
      }
      const reason =
        code === 'RESEARCH_RESULT_INVALID' ? 'research_response_invalid' : 'research_unavailable';
      end('research', reason, copy.researchUnavailable, facts);
    }
    return outcome;
  }
}

function resultOfEnd(error: unknown): FailedSearch {
  if (error instanceof SearchEnded) return error.result;
  throw error;
}

const DIAGNOSTIC_CODES = [
  'AI_RESPONSE_INVALID',
  'AI_RESPONSE_INCOMPLETE',
  'RESEARCH_RESULT_INVALID',
  'AI_RESEARCH_BUDGET_EXCEEDED',
  'AI_SEARCH_AUTHORIZATION_REQUIRED',
  ...OUT_OF_CREDITS,
  'REQUEST_CANCELLED',
];

/** What bills and logs tell of a search: nothing of the person's. */
function searchOutcome(result: JobSearchResult): TaskOutcome {
  const { stage, reason } = result;
  const facts = result.ok ? {} : diagnostics(result);
  return { stage, reason, ...facts, resultCount: result.ok ? result.output.jobs.length : 0 };
}

function failureOutcome(error: unknown, stage: SearchStage): TaskOutcome {
  const code = errorCode(error);
  const reason = code === 'REQUEST_CANCELLED' ? 'cancelled' : 'unexpected_error';
  return { stage, reason, ...diagnostics(failureFacts(error)) };
}

function diagnostics({ code, requestId }: FailureFacts) {
  return {
    ...(isOneOf(code, DIAGNOSTIC_CODES) && { code }),
    ...(requestId && isRandomUuid(requestId) && { requestId }),
  };
}
