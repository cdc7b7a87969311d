import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test as base, expect, vi } from 'vitest';

import type { JsonRecord } from '#shared/checks.ts';
import type { JobSearchInputs } from '#shared/jobs/job-search.ts';
import { validateJobSearchPresentation } from '#shared/jobs/job-search-presentation.ts';
import { examplePolicy } from '#shared/policy/example/example-policy.ts';
import { saveResume } from '../../documents/contract.ts';
import { withRequestCancellation } from '../../execution/request-cancellation.ts';
import { openTestPolicy } from '../../hosted/policy/open-test-policy.ts';
import { formatJobSearchResults, formatUnverifiedJobs } from './results-markdown.ts';
import { createJobSearchRun, type JobSearchTools } from './run-job-search.ts';

const test = base.extend('rootDir', async ({ task: _ }, { onCleanup }) => {
  const root = await mkdtemp(join(tmpdir(), 'jobs-'));
  onCleanup(() => rm(root, { recursive: true }));
  return root;
});

const productPolicy = openTestPolicy();
const presentation = validateJobSearchPresentation(examplePolicy().jobSearchPresentation);
const { copy } = presentation;
const RESUME = 'Ada Byron\nBuilt engines that weave algebraic patterns.';
const job = { title: 'Designer', company: 'Acme', applyUrl: 'https://acme.example/jobs/1' };
const inputs: JobSearchInputs = { experience: 'Designed shops.\nLed a team.', roles: ['Designer'] };

type Answer = JsonRecord | (() => Promise<JsonRecord>);

function openSearch(
  rootDir: string,
  {
    analysis = { ok: true },
    research = { ok: true, data: { jobs: [job] } },
  }: { analysis?: Answer; research?: Answer } = {},
) {
  const answerWith = (answer: Answer) =>
    vi.fn(async () => (typeof answer === 'function' ? answer() : answer));
  const sources = [{ name: 'Lists', domain: null }];
  const ai = {
    getRuntimePolicy: vi.fn(async () => ({
      revision: 'a'.repeat(64),
      jobSearch: { resultLimit: 3, sources },
    })),
    extractPageEntitiesWithAI: answerWith(analysis),
    researchJobListingsWithAI: answerWith(research),
  };
  const settled: unknown[] = [];
  const billing: JobSearchTools['billing'] = {
    async billTask(name, work, options) {
      const result = await work().catch((error: unknown) => {
        settled.push([name, options?.failureOutcome?.(error)]);
        throw error;
      });
      settled.push([name, options?.outcome?.(result)]);
      return result;
    },
  };
  const tools = { rootDir, productPolicy, billing, ai } as unknown as JobSearchTools;
  return { search: createJobSearchRun(tools), ai, settled };
}

test('finds jobs for a typed background, and analyses the same one only once', async ({ rootDir }) => {
  const { search, ai, settled } = openSearch(rootDir);
  const onProgress = vi.fn();
  const result = await search(inputs, { onProgress });
  expect(result).toMatchObject({ ok: true, reason: 'results_returned', output: { jobs: [job] } });
  expect(onProgress.mock.calls.map(([{ phase, status }]) => status ?? phase)).toEqual([
    'profile',
    'searching',
    'completed',
  ]);
  expect(ai.researchJobListingsWithAI).toHaveBeenCalledWith({
    candidateProfile: {
      strengths: ['Designed shops.', 'Led a team.'].map((name) => ({ name, context: name })),
      roles: ['Designer'],
      locations: [],
      preferences: '',
    },
  });
  await search(inputs);
  expect(ai.extractPageEntitiesWithAI).toHaveBeenCalledOnce();
  await search({ ...inputs, locations: ['Oslo'] });
  expect(ai.extractPageEntitiesWithAI).toHaveBeenCalledTimes(2);
  const outcome = { stage: 'results', reason: 'results_returned', resultCount: 1 };
  expect(settled[0]).toEqual(['agent.orvanta.job_search', outcome]);
});

test('keeps only jobs that can be applied for safely, each once, with a score that can be', async ({
  rootDir,
}) => {
  const at = (path: string) => ({ ...job, title: path, applyUrl: `https://acme.example/${path}` });
  const jobs = [
    { ...at('insecure'), applyUrl: 'http://acme.example/insecure' },
    { ...at('login'), applyUrl: 'https://me@acme.example/login' },
    { ...at('nameless'), company: '' },
    { ...at('a'), score: 101 },
    { ...at('a?from=ad'), title: 'another' },
    { ...at('b'), score: 5, verification: { status: 'unknown' } },
    at('c'),
    at('d'),
  ];
  const candidates = [{ applyUrl: 'https://acme.example/b', score: 80 }];
  const coverage = [{ source: 'Lists', available: true, candidates: 0 }];
  const research = { ok: true, data: { jobs, candidates }, coverage };
  const result = await openSearch(rootDir, { research }).search(inputs);
  expect(result).toMatchObject({ output: { coverage: [], researchedListingCount: jobs.length } });
  expect(result.ok && result.output.jobs).toEqual([
    { ...at('a'), score: null },
    { ...at('b'), score: 80 },
    { ...at('c'), score: null },
  ]);
});

const failing = (failure: object) => async () => {
  throw Object.assign(new Error('Refused.'), failure);
};

test.for<[string, JobSearchInputs, Parameters<typeof openSearch>[1], object]>([
  [
    'no background',
    { ...inputs, experience: ' ' },
    {},
    { reason: 'background_required', missingFields: ['experience'] },
  ],
  [
    'a résumé that has gone',
    { ...inputs, resumeId: crypto.randomUUID() },
    {},
    { reason: 'resume_unavailable' },
  ],
  ['no wishes', { experience: 'Much.' }, {}, { reason: 'preferences_required' }],
  [
    'too much background',
    { ...inputs, experience: 'x'.repeat(30_001) },
    {},
    { reason: 'background_too_long' },
  ],
  [
    'no credits for the analysis',
    inputs,
    { analysis: failing({ status: 402 }) },
    { reason: 'credits_unavailable', stage: 'profile' },
  ],
  [
    'no credits for the research',
    inputs,
    { research: failing({ code: 'CREDITS_INSUFFICIENT' }) },
    { reason: 'credits_unavailable', stage: 'research' },
  ],
  ['research that fails', inputs, { research: failing({ status: 503 }) }, { reason: 'research_unavailable' }],
  [
    'research without a list',
    inputs,
    { research: { ok: true, data: {} } },
    { reason: 'research_response_invalid' },
  ],
])('ends with its reason for %s', async ([, given, answers, expected], { rootDir }) => {
  const result = await openSearch(rootDir, answers).search(given);
  expect(result).toMatchObject({ ok: false, message: expect.stringMatching(/./), ...expected });
});

test('believes of a résumé only what its text proves', async ({ rootDir }) => {
  const { id } = await saveResume(
    rootDir,
    { filename: 'cv.txt', content: Buffer.from(RESUME) },
    productPolicy,
  );
  const claiming = (evidence: string) =>
    openSearch(rootDir, { analysis: { ok: true, data: { entities: [{ name: 'Engines', evidence }] } } });
  const made = await claiming('Won a prize.').search({ ...inputs, resumeId: id });
  expect(made).toMatchObject({ reason: 'resume_analysis_unverified', needsUserInput: true });
  expect(await claiming('[2]').search({ ...inputs, resumeId: id })).toMatchObject({ ok: true });
});

test('a search that was called off is no result', async ({ rootDir }) => {
  const controller = new AbortController();
  const { search, settled } = openSearch(rootDir, {
    research: async () => {
      controller.abort();
      return { ok: true, data: { jobs: [job] } };
    },
  });
  const searching = withRequestCancellation(controller.signal, () => search(inputs));
  await expect(searching).rejects.toMatchObject({ code: 'REQUEST_CANCELLED' });
  expect(settled).toMatchObject([[expect.anything(), { stage: 'research', reason: 'cancelled' }]]);
});

test('writes what came from outside as text, never as markup', () => {
  const lead = { ...job, title: 'A *big* | role\nnow', applyUrl: 'https://a.example/?q=a|b', score: 0 };
  const found = { jobs: [lead], listingCount: 1, sources: ['Lists'], checkedAt: '2026-01-01' };
  const row = formatJobSearchResults(presentation, found)
    .split('\n')
    .find((line) => line.includes('role'));
  const link = '(<https://a.example/?q=a%7Cb>)';
  expect(row).toBe(
    `| [**A \\*big\\* \\| role now**]${link} — Acme | Not listed | Not listed | Not listed | 0/100 | [Apply]${link} |`,
  );
});

test('tells nothing found from nothing that fits', () => {
  const found = { jobs: [], sources: [], checkedAt: '' };
  expect(formatJobSearchResults(presentation, { ...found, listingCount: 12 })).toContain(copy.unverifiedOnly);
  expect(formatJobSearchResults(presentation, { ...found, listingCount: 0 })).toContain(copy.noMatches);
});

test('lists as possible only what nobody could check, over a safe link', () => {
  const unknown = { ...job, verification: { status: 'unknown' } };
  const jobs = [job, { ...unknown, applyUrl: 'http://acme.example/' }, unknown];
  expect(formatUnverifiedJobs(presentation, jobs)).toContain(
    '[Designer](<https://acme.example/jobs/1>) — Acme',
  );
  expect(formatUnverifiedJobs(presentation, jobs, 1)).toBe(copy.unverifiedEmpty);
});
