import type { JsonRecord } from '../checks.ts';
import type { AreaContract, Ok } from '../contracts/area-contract.ts';

/** A connection to an MCP server, as far as composers offer it. */
export interface ListedConnection {
  readonly state: string;
  readonly serverId?: string;
  readonly label?: string;
  readonly tools?: readonly {
    readonly name: string;
    readonly title?: string;
    readonly description?: string;
  }[];
}

export interface IntegrationsContract extends AreaContract {
  routes: {
    'POST /api/mcp/connections/list': {
      body: object;
      result: Ok<{ connections: readonly ListedConnection[] }>;
    };
  };
  execution: {
    calendarApiPlan?: JsonRecord | null;
    gmailApiPlan?: JsonRecord | null;
    requiredPermissions?: string[];
    preview?: unknown;
    meetings?: unknown[];
    projects?: unknown[];
    transactions?: unknown[];
    metrics?: unknown;
    balanceBreakdown?: JsonRecord;
  };
}
