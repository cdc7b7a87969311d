import type { JsonRecord } from '../checks.ts';
import type { AreaContract } from '../contracts/area-contract.ts';

export interface PublishingContract extends AreaContract {
  execution: {
    wordpressPlan?: JsonRecord | null;
  };
  task: {
    /** Whether it is published or kept as a draft. */
    status?: unknown;
  };
}
