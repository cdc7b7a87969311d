import { createHash } from 'node:crypto';
import type { KnownAgentId } from '#shared/catalog/known-ids.ts';
import type { JobSearchRuntimePolicy } from '#shared/jobs/job-search.ts';

import type { RequireAccess } from '../accounts/require-access.ts';
import type { Routes } from '../http/route.ts';

/** Limits of the agents whose work is checked on the device. */
export function runtimePolicyRoutes(
  requireAccess: RequireAccess,
  jobSources: () => readonly string[],
): Routes {
  return {
    'GET /ai/runtime-policy': requireAccess(({ query }) => {
      const isJobSearch = query.get('agentId') === ('orvanta.job_search' satisfies KnownAgentId);
      // No domain: they are lists, not sites to search.
      const sources = jobSources().map((name) => ({ name, domain: null }));
      const limits = isJobSearch && { jobSearch: { ...jobSearch, sources } };
      return { status: 200, body: { schemaVersion: 1, revision, ...limits } };
    }),
  };
}

const jobSearch = {
  resultLimit: 10,
  candidateLimit: 30,
  potentialMatchLimit: 10,
  adviceLimit: 5,
  adviceWordLimit: 40,
  rankingWeights: [0.5, 0.3, 0.2],
} satisfies Omit<JobSearchRuntimePolicy, 'sources'>;

export const revision = createHash('sha256').update(JSON.stringify(jobSearch)).digest('hex');
