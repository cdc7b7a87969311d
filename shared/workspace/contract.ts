import type { AreaContract } from '../contracts/area-contract.ts';
import type { TurnOwner } from '../turns/execution.ts';

export interface WorkspaceContract extends AreaContract {
  execution: {
    /** Of a file that was written. */
    path?: string;
    bytes?: number;
    overwritten?: boolean;
    codexPlan?: CodexPlan | null;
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

/** What Codex is to do in which folder. */
export interface CodexPlan {
  readonly description: string;
  readonly source: unknown;
  readonly enforcedRisk: 'read_only' | 'state_change';
  readonly cwd: string;
}
