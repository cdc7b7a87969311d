import { vi } from 'vitest';
import type { ApiRequestOptions, ApiResponse } from '../../../../contracts/globals/api.ts';
import type {
  ConversationMessage,
  MessageRole,
} from '../../../../contracts/tasks/conversation/conversation.ts';
import type { TaskExecutionCollaborators } from '../../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { TaskExecutionScopes } from '../../../../page/turns/task-execution-scopes.ts';
import { TaskTabs } from '../../../../page/workspace/task-tabs.ts';
import { WorkspaceStateStore } from '../../../../page/workspace/workspace-state-store.ts';
import { createInertApi } from '../../../../testing/inert-api.ts';
import { createBrowserPageSessionState } from '../../../tabs/pages/browser-page-session.ts';
import { historySafeResult } from '../../history/saving/history-safe-result.ts';
import { createTaskSessionState } from '../../session/task-session-state.ts';
import { createTaskExecutionController } from '../create-task-execution-controller.ts';

type Answer = (body: Record<string, unknown>, options: ApiRequestOptions) => unknown;

/** The controller of turns on a page without views: its stores are real, its runtime is the test's. */
export function openTestEngine(answer: Answer, given: Partial<TaskExecutionCollaborators> = {}) {
  const session = createTaskSessionState();
  const taskTabs = new TaskTabs();
  const shown: ConversationMessage[] = [];
  const saved: Record<string, unknown>[] = [];
  const drained = vi.fn(() => false);
  const status = { textContent: '' as string | null };
  let count = 0;

  const collaborators = {
    ...inertGroups(),
    apiRequest: async (path: string, options: ApiRequestOptions = {}) => {
      const body = typeof options.body === 'string' ? JSON.parse(options.body) : {};
      const reply = path === '/api/agent-turn' ? await answer(body, options) : { ok: true };
      return { ok: true, status: 200, json: async () => reply } as ApiResponse;
    },
    view: { ...NO_ELEMENTS, statusEl: status },
    hasComposerContent: () => false,
    taskSessionState: session,
    taskRuntime: session.resources,
    browserSessionState: createBrowserPageSessionState(),
    workspaceState: new WorkspaceStateStore(),
    taskTabs,
    taskExecutionScopes: new TaskExecutionScopes(),
    conversation: {
      appendMessage(role: MessageRole, text: unknown, actions = [], options = {}) {
        const message = { id: `m${++count}`, role, text: String(text), actions, ...options };
        shown.push(message as ConversationMessage);
        return message;
      },
      appendRespondingMessage: () => shown.push({ id: '', role: 'assistant', text: '', transient: true }),
      removeTransientWorkingMessage() {
        shown.splice(0, shown.length, ...shown.filter(({ transient }) => !transient));
      },
      clearConversation: () => shown.splice(0),
      conversationMessages: () => shown,
      currentConversationSnapshot: () =>
        shown.filter(({ transient }) => !transient).map(({ role, text }) => ({ role, text })),
      redactSensitiveTaskText: String,
      resultConversationMessage: (result: TaskResult) => result.assistantMessage ?? '',
      settleCompletedConversationViewport: () => undefined,
      scrollConversationMessageIntoView: () => undefined,
      placeOfReader: () => null,
    },
    history: {
      createTaskHistoryId: () => `id-${++count}`,
      titleFromCommand: String,
      historySafeResult: (result: TaskResult | null) => result && historySafeResult(result),
      saveTaskHistory: async (entry: Record<string, unknown>) => saved.push(entry),
      saveCurrentTaskHistory: async (result: TaskResult) => saved.push({ result }),
      refreshTaskSwitcher: async () => undefined,
      refreshPromotedWorkflows: async () => undefined,
      restoreTaskHistory: vi.fn(async () => true),
    },
    todos: { taskBegan: async () => {}, taskEnded: async () => {} },
    streaming: {
      startAgentResponseStream: () => () => false,
      claimAgentResponseTurn: () => () => false,
      resumeServiceExecution: vi.fn(() => true),
    },
    resultFormat: inertBeside({
      normalizeUserFacingResult: (result: TaskResult) => result,
      answerActionsForExecution: () => [],
      directAnswerFollowUpActions: () => [],
      isTypedActionRetryResult: () => false,
    }),
    taskLifecycle: inertBeside({ captureTaskOutput: () => null, drainQueuedFollowUps: drained }),
    billing: {
      isAskBillingResult: () => false,
      resolveAskBillingResult: async (result: TaskResult) => result,
    },
    browserNavigationActions: {
      closeInAppBrowser: async () => undefined,
      openInAppBrowser: vi.fn(async () => true),
      scheduleLoginContinuationCheck: () => undefined,
      activeBrowserPageIsIncognito: () => false,
      renderOpenBrowserPages: () => undefined,
    },
    recording: {
      recordedWorkflowLaunchMatch: async () => null,
      getRecordingState: () => ({ workflowRecordingAvailable: false }),
    },
    localAgents: {},
    ...given,
  } as unknown as TaskExecutionCollaborators;

  return {
    engine: createTaskExecutionController(collaborators),
    page: collaborators,
    session,
    tabs: taskTabs,
    shown,
    saved,
    drained,
    status,
    said: () => shown.map(({ text }) => text),
  };
}

const NO_ELEMENTS = {
  app: null,
  messages: null,
  taskTitle: null,
  browserAddress: null,
  browserPanelTitle: null,
};

function inertGroups() {
  return {
    taskView: createInertApi(),
    presentation: createInertApi(),
    assistantActions: createInertApi(),
    overlays: createInertApi(),
    widgets: createInertApi(),
    workspaceNavigation: createInertApi(),
    preferences: { getUiPreference: () => null, setUiPreference: () => undefined },
    taskPrivacy: { isCurrent: () => false, setCurrent: () => false, setDraft: () => false },
    formatClockTime: String,
    activeNativeSpaceId: () => null,
    onPendingTurnChanged: () => undefined,
    openCommand: (target: string) => `open ${target}`,
    bridge: undefined,
  };
}

/** The given members; all others do nothing. */
function inertBeside(members: Record<string, unknown>): object {
  const inert = createInertApi<Record<string | symbol, unknown>>();
  return new Proxy(members, {
    get: (_members, name) => (Object.hasOwn(members, name) ? members[String(name)] : inert[name]),
  });
}
