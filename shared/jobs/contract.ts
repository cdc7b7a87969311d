import type { JsonRecord } from '../checks.ts';
import type { AreaContract } from '../contracts/area-contract.ts';

export interface JobsContract extends AreaContract {
  execution: {
    jobSearchState?: JsonRecord | null;
    resultLayout?: string;
  };
}
