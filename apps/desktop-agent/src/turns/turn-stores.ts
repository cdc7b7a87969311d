import type { LabelForService } from '../hosted/policy/service-label.ts';
import { readEvidenceCache } from '../storage/evidence-cache.ts';
import { createTaskHistory, type TaskHistory } from './history/task-history.ts';
import { createPermissions, type Permissions } from './permissions/permissions.ts';
import { createTabAssistants, type TabAssistants } from './thread/tab-assistants.ts';
import type { ThreadStateSources } from './thread/thread-state.ts';
import { createThreadStateStore, type ThreadStateStore } from './thread/thread-state-store.ts';

/** What the profile keeps of its conversations. */
export interface TurnStores {
  readonly taskHistory: TaskHistory;
  /** Threads of private sessions have a store of their own, which lives as long as the process. */
  readonly threadStates: ThreadStateStore;
  readonly tabAssistants: TabAssistants;
  readonly permissions: Permissions;
}

export function createTurnStores(
  profile: { rootDir: string; labelForService: LabelForService },
  fromAreas: Pick<ThreadStateSources, 'loadAttachments'> = {},
): TurnStores {
  const taskHistory = createTaskHistory(profile);
  return {
    taskHistory,
    threadStates: createThreadStateStore({
      loadEvidence: (threadId) => readEvidenceCache(profile.rootDir, threadId),
      loadHistory: taskHistory.getTaskHistory,
      ...fromAreas,
    }),
    tabAssistants: createTabAssistants(profile.rootDir),
    permissions: createPermissions(profile.rootDir),
  };
}
