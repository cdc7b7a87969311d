import type { JobsContract } from '../../contracts/jobs/contract.ts';
import { type BundleArea, stub } from '../core/bundle-area.tsx';

export const jobsArea: BundleArea<JobsContract> = {
  features: {
    jobSearchChat: stub,
  },
};
