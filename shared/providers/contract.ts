import type { JsonRecord } from '../checks.ts';
import type { AreaContract, Ok } from '../contracts/area-contract.ts';
import type { AuthorizationRecovery } from '../tasks/task-recovery.ts';
import type { TurnOwner } from '../turns/execution.ts';
import type { ChartmogulLabelFormat } from './chartmogul-format.ts';

export interface ProvidersContract extends AreaContract {
  routes: {
    'GET /api/provider-format/chartmogul': {
      result: Ok<{ format: ChartmogulLabelFormat; expiresAt: number; refreshAfter: number }>;
    };
  };
  execution: {
    providerPlan?: JsonRecord | null;
    connectionSetup?: { owner?: TurnOwner; [extra: string]: unknown };
    mcpConnectionState?: JsonRecord;
    /** Where the sign-in is to be opened. */
    authorizationMode?: 'browser' | 'external';
    externalLogin?: boolean;
    /** What the user types at the provider to let this device in. */
    userCode?: string;
    oauthRestartRequired?: boolean;
    recovery?: Partial<AuthorizationRecovery> | null;
  };
  task: {
    connectionId?: unknown;
    connectionMode?: unknown;
  };
}
