import type { JobsContract } from '../../contracts/jobs/contract.ts';
import type { BundleArea } from '../core/bundle-area.tsx';
import { createController } from './job-search-chat.ts';
import { renderJobSearch } from './job-search-view.tsx';

export const jobsArea: BundleArea<JobsContract> = {
  features: {
    jobSearchChat: () => Object.freeze({ createController, render: renderJobSearch }),
  },
};
