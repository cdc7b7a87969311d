import type {
  TaskSelection,
  TaskSessionSnapshot,
  TaskSessionState,
} from '../../../contracts/tasks/task-session.ts';
import { createObservableStore } from '../../core/observable-store.ts';
import { createPresentationFlagStore } from './presentation-flags.ts';

const INITIAL: TaskSessionSnapshot = {
  currentTaskId: null,
  preTaskLaunchLease: null,
  draftOpen: false,
  taskRestoreEpoch: 0,
  currentTaskInitialCommand: '',
  workflowSaveSuggestionVisible: false,
  restoringTaskHistory: false,
  clientTaskStartedAt: 0,
  sessionEpoch: 0,
  currentTaskRevision: 0,
  currentTaskCommand: '',
  currentExecution: null,
  agentConversation: false,
  liveExecutionActivity: [],
  actionCommands: {},
};

export function createTaskSessionState(): TaskSessionState {
  const store = createObservableStore(INITIAL);
  const flags = createPresentationFlagStore(() => store.snapshot().currentTaskId);

  return Object.freeze({
    ...store,
    ...flags,
    beginSelectedTask({ taskId, initialCommand, startedAt, lease, sessionEpoch }: TaskSelection) {
      const { sessionEpoch: epoch, preTaskLaunchLease } = store.snapshot();
      if (!taskId || sessionEpoch !== epoch || (lease && lease !== preTaskLaunchLease)) return null;
      flags.resumePresentation(taskId);
      return store.patch({
        currentTaskId: taskId,
        ...(lease && { preTaskLaunchLease: null }),
        currentTaskInitialCommand: initialCommand,
        clientTaskStartedAt: startedAt,
      });
    },
    clearSelectedTask() {
      store.patch({
        currentTaskId: null,
        currentTaskInitialCommand: '',
        currentTaskRevision: 0,
        clientTaskStartedAt: 0,
        currentExecution: null,
        agentConversation: false,
      });
    },
    resources: Object.freeze({
      workspaceTurns: new Map(),
      streamedTaskIds: new Set<string>(),
      automationRuns: new Map<() => void, string>(),
    }),
  });
}
