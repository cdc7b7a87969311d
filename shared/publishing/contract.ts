import type { JsonRecord } from '../checks.ts';
import type { AreaContract, Ok } from '../contracts/area-contract.ts';

/** A blog to which content can be uploaded. */
export interface PublishingConnection {
  readonly id: string;
  readonly provider: string;
  readonly label: string;
  readonly destination: string;
}

export interface PublishingContract extends AreaContract {
  routes: {
    'GET /api/publishing/connections': { result: Ok<{ connections: readonly PublishingConnection[] }> };
  };
  execution: {
    wordpressPlan?: JsonRecord | null;
  };
  task: {
    /** Whether it is published or kept as a draft. */
    status?: unknown;
  };
}
