import { isRecord } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import type { TaskHistoryEntry } from '#shared/turns/history.ts';
import type { AgentTurnRequest, EntrySurface } from '#shared/turns/request.ts';
import { pageContextUrl } from '#shared/web/page-context-url.ts';
import type { TaskExecutionCollaborators } from '../../../contracts/features/task-execution-collaborators.ts';
import type { TaskResult, TaskTurnOptions } from '../../../contracts/features/task-turn.ts';
import { userMessageIdHeader } from '../../core/user-message-id.ts';

export interface RequestedTurn {
  readonly taskHistory: TaskHistoryEntry;
  readonly streamTurnId: string;
  readonly displayMessage: string;
  readonly privateSession: boolean;
  readonly isFollowUp: boolean;
  /** The page that the turn works on. */
  readonly activePageContext?: boolean;
  readonly activeBrowserPageId?: string | null;
  readonly activeBrowserUrl?: string | null;
  readonly sourceWebsiteUrl?: string | null;
}

type Services = Pick<
  TaskExecutionCollaborators,
  'apiRequest' | 'history' | 'preferences' | 'streaming' | 'bridge' | 'taskTabs'
>;

export const PAGE_CHANGED = 'TASK_PAGE_CHANGED';
const PAGE_CHANGED_MESSAGE =
  'This task’s webpage is unavailable or has changed. Reopen the task’s page and retry your request.';

/** Asks the runtime to run the turn, and waits for how it ended. Nothing is sent about a page that was left. */
export async function sendAgentTurnRequest(
  services: Services,
  message: string,
  options: TaskTurnOptions,
  given: RequestedTurn,
  signal: AbortSignal,
): Promise<TaskResult> {
  const turn = await withCurrentPage(services, given, signal);
  const response = await services.apiRequest('/api/agent-turn', {
    method: 'POST',
    signal,
    headers: { 'content-type': 'application/json', ...userMessageIdHeader(options.userMessageId) },
    onProgress: (progress) =>
      services.streaming.applyAgentResponseProgress(progress, {
        threadId: turn.taskHistory.id,
        streamTurnId: turn.streamTurnId,
        workspace: true,
      }),
    body: JSON.stringify(requestBody(services, message, options, turn)),
  });
  const body: unknown = await response.json().catch(() => null);
  return isRecord(body) ? body : {};
}

/** The page may have moved on since the turn began, or belong to somebody else by now. */
async function withCurrentPage(
  { bridge, taskTabs }: Services,
  turn: RequestedTurn,
  signal: AbortSignal,
): Promise<RequestedTurn> {
  const { activeBrowserPageId: pageId, taskHistory } = turn;
  if (!turn.activePageContext || !pageId || !bridge?.listPages) return turn;
  const listed = await bridge.listPages().catch(() => null);
  signal.throwIfAborted();

  const page = listed?.pages?.find(({ id }) => id === pageId);
  const url = pageContextUrl(page?.url);
  const isOwn = !page?.taskOwnerId || page.taskOwnerId === taskHistory.id;
  if (!url || !isOwn || taskTabs.nativeIdFor(taskHistory.id) !== pageId) {
    throw codedError(PAGE_CHANGED, PAGE_CHANGED_MESSAGE);
  }
  const browserContext = taskTabs.bindBrowserContext(taskHistory.id, pageId, url)?.browserContext;
  return {
    ...turn,
    activeBrowserUrl: url,
    taskHistory: browserContext ? { ...taskHistory, browserContext } : taskHistory,
  };
}

function requestBody(
  { history, preferences }: Services,
  message: string,
  options: TaskTurnOptions,
  turn: RequestedTurn,
): Partial<Record<keyof AgentTurnRequest, unknown>> {
  const { taskHistory, activePageContext = false } = turn;
  const { continuation = null } = options;
  return {
    threadId: taskHistory.id,
    streamTurnId: turn.streamTurnId,
    message,
    attachments: options.attachments ?? [],
    displayMessage: turn.displayMessage,
    continuation,
    activeBrowserUrl: turn.activeBrowserUrl ?? null,
    activeBrowserPageId: turn.activeBrowserPageId ?? null,
    activePageContext,
    ...(continuation === 'native_setup_complete' && { nativeWorkspace: options.nativeWorkspace }),
    ...(continuation === 'connection_setup_complete' && { connectionSelection: options.connectionSelection }),
    ...(options.providerRouteChoice === 'browser' && { providerRouteChoice: 'browser' }),
    sourceWebsiteUrl: turn.sourceWebsiteUrl ?? null,
    goalEffect: options.goalEffect === 'read' ? 'read' : null,
    privateSession: turn.privateSession,
    launchContext: options.launchContext ?? null,
    personalAgentId: options.personalAgentId ?? null,
    personalAgentRevision: options.personalAgentRevision ?? null,
    personalAgentDraftId: options.personalAgentDraftId ?? null,
    preferredMusicService: preferences.getUiPreference('musicProvider'),
    messages: taskHistory.messages,
    taskHistory: {
      ...taskHistory,
      result: history.historySafeResult(taskHistory.result as TaskResult | null),
    },
    entrySurface: entrySurface(options, turn.isFollowUp, activePageContext),
  };
}

function entrySurface(
  { entrySurface, fromHome }: TaskTurnOptions,
  isFollowUp: boolean,
  isOnPage: boolean,
): EntrySurface {
  if (entrySurface) return entrySurface;
  if (isFollowUp) return 'task_follow_up';
  if (fromHome) return 'home';
  return isOnPage ? 'browser_context' : 'task_workspace';
}
