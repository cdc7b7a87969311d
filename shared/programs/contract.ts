import type { JsonRecord } from '../checks.ts';
import type { AreaContract } from '../contracts/area-contract.ts';

export interface ProgramsContract extends AreaContract {
  execution: {
    dynamicApiPlan?: JsonRecord | null;
    inlineApiApprovalContext?: JsonRecord | null;
    /** What a program returned. */
    result?: unknown;
  };
}
