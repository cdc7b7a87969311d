import type { HostedArea } from '../area.ts';
import type { HostedJobs } from './contract.ts';
import { type JobList, namedJobLists } from './job-lists.ts';
import { researchJobs } from './research-jobs.ts';
import { interpretTurn, readProfile } from './without-model.ts';

export function create(): HostedArea<HostedJobs> {
  let lists: readonly JobList[] = [];
  return {
    service: {
      readJobLists(addresses) {
        lists = namedJobLists(addresses);
      },
      // A policy names at least one.
      sources: () => (lists.length > 0 ? lists.map(({ name }) => name) : ['None']),
    },
    answers: {
      researchJobListingsWithAI: (question, think) => researchJobs(question, think, lists),
      interpretJobSearchTurnWithAI: interpretTurn,
      extractPageEntitiesWithAI: readProfile,
    },
  };
}
