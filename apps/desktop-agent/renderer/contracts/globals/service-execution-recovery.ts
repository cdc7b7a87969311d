import type { AgentExecutionSnapshot } from '#shared/turns/running.ts';
import type { ExecutionScopeEntry } from '../tasks/task-session.ts';
import type { ApiRequest } from './api.ts';
import type { ExecutionScopes } from './task-execution-scopes.ts';
import type { HeldTask, TaskTabSnapshot } from './task-tabs.ts';

export type RecoverySurface = 'workspace' | 'page_chat';

export interface RecoveryOptions {
  readonly surface?: RecoverySurface;
  /** The page that a page chat belongs to. */
  readonly viewId?: string;
  readonly url?: string;
}

export type RecoverableTask = TaskTabSnapshot & Pick<HeldTask, 'id'>;
export type RecoverableExecution = Partial<AgentExecutionSnapshot> &
  Pick<AgentExecutionSnapshot, 'turnId' | 'state'>;

/** Follows a turn to its end although the page did not start it, or had let it go. */
export interface ServiceRecovery {
  /** Null when the runtime knows no such turn. */
  get(threadId: string, turnId?: string): Promise<AgentExecutionSnapshot | null>;
  resume(item: RecoverableTask, execution: RecoverableExecution, options?: RecoveryOptions): boolean;
}

export interface StartedRecovery {
  readonly item: RecoverableTask;
  readonly execution: ExecutionScopeEntry;
  readonly stopStream: () => boolean;
  readonly surface: RecoverySurface;
  readonly options: RecoveryOptions;
}

export interface FinishedRecovery {
  readonly item: RecoverableTask;
  readonly execution: AgentExecutionSnapshot;
  readonly task: HeldTask;
  readonly surface: RecoverySurface;
  readonly options: RecoveryOptions;
}

export interface ServiceRecoverySources<Projection> {
  readonly request: ApiRequest;
  readonly scopes: ExecutionScopes;
  readonly startStream: (taskId: string, turnId: string, surface: RecoverySurface) => () => boolean;
  readonly onProjectionStarted: (started: StartedRecovery) => Projection;
  readonly onProjectionFinished: (projection: Projection) => void;
  readonly onProjectionChanged: () => void;
  /** The page shows the end of the turn; when that fails, it is asked again. */
  readonly onTerminal: (finished: FinishedRecovery) => Promise<void> | void;
  readonly schedule?: (callback: () => void, delay: number) => unknown;
}

export interface ServiceExecutionRecoveryGlobal {
  readonly ServiceExecutionRecovery: new <Projection>(
    sources: ServiceRecoverySources<Projection>,
  ) => ServiceRecovery;
}
