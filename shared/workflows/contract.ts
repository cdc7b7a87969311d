import type { JsonRecord } from '../checks.ts';
import type { AreaContract, Ok } from '../contracts/area-contract.ts';

/** A saved workflow, as far as composers offer it. */
export interface ListedWorkflow {
  readonly id: string;
  readonly name?: string;
  readonly command?: string;
  readonly originalQuery?: string;
  readonly source?: string;
  readonly createdAt?: string;
  readonly lastRunAt?: string | null;
  readonly steps?: readonly { readonly skillId?: string }[];
  readonly domain?: string;
  readonly contextUrl?: string;
  readonly browserStartUrl?: string;
  readonly recording?: { readonly startUrl?: string };
  /** The pages beside which it is offered, besides those of its own site. */
  readonly browserSuggestion?: { readonly domains?: readonly string[]; readonly scope?: string };
  /** The input that takes the page on screen. */
  readonly browserContextInput?: string;
}

export interface WorkflowGroup {
  readonly domain?: string;
  readonly workflows: readonly ListedWorkflow[];
}

export interface WorkflowsContract extends AreaContract {
  routes: {
    'GET /api/workflows': { result: Ok<{ groups: readonly WorkflowGroup[] }> };
  };
  execution: {
    workflowId?: string;
    recordedWorkflowId?: string;
    /** How the run of a workflow stands. */
    run?: JsonRecord | null;
  };
}
