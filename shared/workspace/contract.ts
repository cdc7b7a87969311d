import type { JsonRecord } from '../checks.ts';
import type { AreaContract } from '../contracts/area-contract.ts';
import type { TurnOwner } from '../turns/execution.ts';

export interface WorkspaceContract extends AreaContract {
  execution: {
    /** Of a file that was written. */
    path?: string;
    bytes?: number;
    overwritten?: boolean;
    codexPlan?: JsonRecord | null;
    codexHandoff?: { taskId?: string; threadId?: string; [extra: string]: unknown };
    codexRepository?: { owner?: TurnOwner; [extra: string]: unknown };
    nativeSetup?: { owner?: TurnOwner; [extra: string]: unknown };
  };
  task: {
    path?: unknown;
    overwrite?: unknown;
    /** The folder that the user chose to work in. */
    cwd?: unknown;
  };
}
