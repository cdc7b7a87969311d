import type { TaskHistoryEntry } from '#shared/turns/history.ts';
import type { ProposalStanding } from '#shared/turns/proposal.ts';
import type { LabelForService } from '../hosted/policy/service-label.ts';
import type { HostLink } from '../runtime/host-link.ts';
import { readEvidenceCache } from '../storage/evidence-cache.ts';
import { createProposals, type Proposals } from './approvals/proposals.ts';
import { withSettledProposal } from './approvals/settled-result.ts';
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
  readonly proposals: Proposals;
}

interface TurnStoreAreas extends Pick<ThreadStateSources, 'loadAttachments'> {
  /** Hears of a task that has waited for a step, once that was decided and no turn goes on with it. */
  readonly taskSettled?: (standing: ProposalStanding) => Promise<unknown>;
}

export function createTurnStores(
  profile: {
    rootDir: string;
    labelForService: LabelForService;
    host?: Pick<HostLink, 'send'>;
  },
  fromAreas: TurnStoreAreas = {},
): TurnStores {
  const { rootDir, host } = profile;
  const history = createTaskHistory({
    ...profile,
    announce: (change) => host?.send({ type: 'orvan-turns:conversation-changed', change }),
  });
  const proposals = createProposals({
    rootDir,
    announce: (proposal) => host?.send({ type: 'orvan-turns:proposal-changed', proposal }),
    settled: settleTask,
  });
  /** Ends the waiting of a task for this step, and that of the to-do that it works on. */
  async function settleTask(standing: ProposalStanding, wasUnderWay = false): Promise<void> {
    let settled: TaskHistoryEntry | null = null;
    await history.changeTaskHistory(standing.threadId, (entry) => {
      settled = withSettledProposal(entry, standing, wasUnderWay);
      return settled;
    });
    if (settled) await fromAreas.taskSettled?.(standing);
  }
  const taskHistory: TaskHistory = {
    ...history,
    // What the last process left under way is settled before anybody reads how a task stands.
    getTaskHistory: (taskId) => proposals.opened().then(() => history.getTaskHistory(taskId)),
    listTaskHistory: (options) => proposals.opened().then(() => history.listTaskHistory(options)),
  };
  return {
    taskHistory,
    proposals,
    threadStates: createThreadStateStore({
      loadPendingTask: proposals.readPendingTask,
      loadTaskAttachments: proposals.readTaskAttachments,
      loadSignIns: proposals.readSignIns,
      loadEvidence: (threadId) => readEvidenceCache(profile.rootDir, threadId),
      loadHistory: taskHistory.getTaskHistory,
      loadAttachments: fromAreas.loadAttachments,
    }),
    tabAssistants: createTabAssistants(profile.rootDir),
    permissions: createPermissions(profile.rootDir),
  };
}
