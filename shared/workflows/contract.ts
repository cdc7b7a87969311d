import type { JsonRecord } from '../checks.ts';
import type { AreaContract } from '../contracts/area-contract.ts';

export interface WorkflowsContract extends AreaContract {
  execution: {
    workflowId?: string;
    recordedWorkflowId?: string;
    /** How the run of a workflow stands. */
    run?: JsonRecord | null;
  };
}
