import type { JsonRecord } from '../checks.ts';
import type { AreaContract } from '../contracts/area-contract.ts';

export interface IntegrationsContract extends AreaContract {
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
