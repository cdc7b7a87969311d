// One research turn over all sources, and what of its answer can be offered to the person.

import type { AIReply } from '#shared/ai/replies/replies.ts';
import {
  isFilledText,
  isIntegerWithin,
  isNumberWithin,
  type JsonRecord,
  listOf,
  membersOf,
  type Unread,
} from '#shared/checks.ts';
import { errorCode, errorMessage } from '#shared/coded-error.ts';
import {
  httpsJobUrl,
  type JobResearch,
  jobResearchRows,
  uniqueJobCandidates,
} from '#shared/jobs/job-candidates.ts';
import type { JobLead, JobSearchProgress, SourceCoverage } from '#shared/jobs/job-search.ts';

type Reply = AIReply<'researchJobListingsWithAI'>;

export interface JobResearchOutcome extends FailureFacts {
  readonly ok: boolean;
  readonly data: JobResearch;
  readonly coverage: readonly SourceCoverage[];
  readonly error?: unknown;
}

const SOURCE = 'job sources';
const MOST_SOURCES = 30;

/**
 * Has the hosted service look for jobs. It is asked once, because all sources share the candidate and the ranking.
 * Never fails.
 */
export async function researchJobSources<Request>(
  research: (request: Request) => Promise<Reply>,
  request: Request,
  onProgress: (progress: JobSearchProgress) => void = () => {},
): Promise<JobResearchOutcome> {
  onProgress({ phase: 'source', source: SOURCE, status: 'searching' });
  const answer = await research(request).then(
    usableAnswer,
    (error: unknown): Reply => ({
      ok: false,
      error: errorMessage(error) || 'Live job research failed.',
      ...failureFacts(error),
    }),
  );
  const ok = answer.ok === true;
  onProgress({ phase: 'source', source: SOURCE, status: ok ? 'completed' : 'unavailable' });
  if (!ok) return { ok, error: answer.error, ...failureFacts(answer), coverage: [], data: {} };
  return { ok, coverage: readCoverage(answer.coverage), data: membersOf(answer.data) };
}

export interface FailureFacts {
  readonly status?: number;
  readonly code?: string;
  readonly requestId?: string;
}

/** Why the hosted service refused, from its error or from the answer that says so. */
export function failureFacts(failure: unknown): FailureFacts {
  const { status, requestId } = (failure ?? {}) as JsonRecord;
  return {
    status: Number.isInteger(status) ? Number(status) : undefined,
    code: errorCode(failure) || undefined,
    requestId: typeof requestId === 'string' ? requestId : undefined,
  };
}

function usableAnswer(answer: Reply): Reply & FailureFacts {
  const { jobs, results } = membersOf(answer.data);
  const isUsable = answer.ok !== true || Array.isArray(jobs) || Array.isArray(results);
  return isUsable ? answer : { ...answer, ok: false, code: 'RESEARCH_RESULT_INVALID' };
}

/**
 * Which sources were searched. For display only, and all or nothing: a list that contradicts itself says
 * nothing about any source.
 */
function readCoverage(value: Reply['coverage']): readonly SourceCoverage[] {
  const rows: readonly unknown[] = listOf(value);
  const names = new Set(listOf(value).map((row) => membersOf(row).source));
  const isSound = (row: unknown): row is SourceCoverage => {
    const { source, available, candidates } = membersOf(row as Unread<SourceCoverage>);
    return isFilledText(source, 160) && isIntegerWithin(candidates, 0, 1000) && available === candidates > 0;
  };
  return rows.length <= MOST_SOURCES && names.size === rows.length && rows.every(isSound) ? rows : [];
}

/** The jobs that can be applied for over a safe link, each once, as the research ranked them. */
export function jobLeads(data: JobResearch, limit: number): JobLead[] {
  const ranked = new Map<unknown, unknown>();
  for (const { applyUrl, score } of listOf(data.candidates).map(membersOf)) {
    if (!ranked.has(applyUrl)) ranked.set(applyUrl, score);
  }
  const leads = jobResearchRows(data).flatMap(({ job }): JobLead[] => {
    const { verification: _, ...row } = membersOf(job);
    const applyUrl = httpsJobUrl(row.applyUrl);
    if (!applyUrl || !row.title || !row.company) return [];
    const score = ranked.get(applyUrl) ?? row.score;
    return [{ ...row, applyUrl, score: isNumberWithin(score, 0, 100) ? score : null }];
  });
  return uniqueJobCandidates(leads, limit);
}
