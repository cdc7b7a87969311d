// One research turn over all sources, and what of its answer can be offered to the person.

import type { FoundJob } from '#shared/ai/replies/forms.ts';
import type { AIReply, ReplyData } from '#shared/ai/replies/replies.ts';
import type { JsonRecord } from '#shared/checks.ts';
import {
  isFilledText,
  isIntegerWithin,
  isNumberWithin,
  isRecord,
  listOf,
  membersOf,
} from '#shared/checks.ts';
import { errorCode, errorMessage } from '#shared/coded-error.ts';
import { httpsJobUrl, jobResearchRows, uniqueJobCandidates } from '#shared/jobs/job-candidates.ts';
import type { JobLead, JobSearchProgress, SourceCoverage } from '#shared/jobs/job-search.ts';

/** Nobody has checked what they hold. */
type JobResearch = {
  readonly [Name in keyof ReplyData<'researchJobListingsWithAI'> | 'results' | 'candidates']?: unknown;
};

type Ranked = { readonly [Name in keyof FoundJob | 'applyUrl']?: unknown };

export interface JobResearchOutcome extends FailureFacts {
  readonly ok: boolean;
  readonly data: JobResearch;
  readonly coverage: readonly SourceCoverage[];
  readonly error?: unknown;
}

const SOURCE = 'job sources';
const MOST_SOURCES = 30;

/** Asks once, because all sources share the candidate and the ranking. Never fails. */
export async function researchJobSources<Request>(
  research: (request: Request) => Promise<unknown>,
  request: Request,
  onProgress: (progress: JobSearchProgress) => void = () => {},
): Promise<JobResearchOutcome> {
  onProgress({ phase: 'source', source: SOURCE, status: 'searching' });
  const answer = await research(request).then(usableAnswer, (error: unknown) => ({
    ok: false,
    error: errorMessage(error) || 'Live job research failed.',
    ...failureFacts(error),
  }));
  const ok = answer.ok === true;
  onProgress({ phase: 'source', source: SOURCE, status: ok ? 'completed' : 'unavailable' });
  if (!ok) {
    const unresolved = [{ reason: 'Live job research unavailable.' }];
    const data = { results: [], sources: [], unresolved };
    return { ok, error: membersOf(answer).error, ...failureFacts(answer), coverage: [], data };
  }
  const { data, coverage } = answer as AIReply<'researchJobListingsWithAI'>;
  const { sources, unresolved } = membersOf(data);
  return {
    ok,
    coverage: readCoverage(coverage),
    data: { ...membersOf(data), sources: listOf(sources), unresolved: listOf(unresolved) },
  };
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

function usableAnswer(answer: unknown): JsonRecord {
  if (!isRecord(answer)) return { ok: false, code: 'RESEARCH_RESULT_INVALID' };
  const { jobs, results } = membersOf(answer.data as JobResearch);
  const isUsable = answer.ok !== true || Array.isArray(jobs) || Array.isArray(results);
  return isUsable ? answer : { ...answer, ok: false, code: 'RESEARCH_RESULT_INVALID' };
}

/** For display only, and all or nothing: a list that contradicts itself says nothing about any source. */
function readCoverage(value: unknown): SourceCoverage[] {
  const rows = listOf(value);
  const names = new Set(rows.map((row) => membersOf(row).source));
  const isSound = (row: unknown): row is SourceCoverage => {
    const { source, available, candidates } = membersOf(row);
    return isFilledText(source, 160) && isIntegerWithin(candidates, 0, 1000) && available === candidates > 0;
  };
  return rows.length <= MOST_SOURCES && names.size === rows.length && rows.every(isSound) ? rows : [];
}

/** The jobs that can be applied for over a safe link, each once, as the research ranked them. */
export function jobLeads(data: JobResearch, limit: number): JobLead[] {
  const ranked = new Map<unknown, unknown>();
  for (const { applyUrl, score } of listOf(data.candidates).map((one): Ranked => membersOf(one))) {
    if (!ranked.has(applyUrl)) ranked.set(applyUrl, score);
  }
  const leads = jobResearchRows(data).flatMap(({ job }): JobLead[] => {
    const { verification: _, ...row } = membersOf(job);
    const applyUrl = httpsJobUrl(row.applyUrl);
    if (!applyUrl || !row.title || !row.company) return [];
    const { score: own }: Ranked = row;
    const score = ranked.get(applyUrl) ?? own;
    return [{ ...row, applyUrl, score: isNumberWithin(score, 0, 100) ? score : null }];
  });
  return uniqueJobCandidates(leads, limit);
}
