import { isRecord } from '#shared/checks.ts';
import type { TaskHistoryEntry } from '#shared/turns/history.ts';
import type { AgentTurnRequest, EntrySurface } from '#shared/turns/request.ts';
import type { TaskExecutionCollaborators } from '../../../contracts/features/task-execution-collaborators.ts';
import type { TaskResult, TaskTurnOptions } from '../../../contracts/features/task-turn.ts';
import { userMessageIdHeader } from '../../core/user-message-id.ts';

export interface RequestedTurn {
  readonly taskHistory: TaskHistoryEntry;
  readonly streamTurnId: string;
  readonly displayMessage: string;
  readonly privateSession: boolean;
  readonly isFollowUp: boolean;
}

/** Asks the runtime to run the turn, and waits for how it ended. */
export async function sendAgentTurnRequest(
  page: Pick<TaskExecutionCollaborators, 'apiRequest' | 'history' | 'preferences' | 'streaming'>,
  message: string,
  options: TaskTurnOptions,
  turn: RequestedTurn,
  signal: AbortSignal,
): Promise<TaskResult> {
  const response = await page.apiRequest('/api/agent-turn', {
    method: 'POST',
    signal,
    headers: { 'content-type': 'application/json', ...userMessageIdHeader(options.userMessageId) },
    onProgress: (progress) =>
      page.streaming.applyAgentResponseProgress(progress, {
        threadId: turn.taskHistory.id,
        streamTurnId: turn.streamTurnId,
        workspace: true,
      }),
    body: JSON.stringify(requestBody(page, message, options, turn)),
  });
  const body: unknown = await response.json().catch(() => null);
  return isRecord(body) ? body : {};
}

function requestBody(
  { history, preferences }: Pick<TaskExecutionCollaborators, 'history' | 'preferences'>,
  message: string,
  options: TaskTurnOptions,
  { taskHistory, streamTurnId, displayMessage, privateSession, isFollowUp }: RequestedTurn,
): Partial<Record<keyof AgentTurnRequest, unknown>> {
  const { continuation = null } = options;
  return {
    threadId: taskHistory.id,
    streamTurnId,
    message,
    attachments: options.attachments ?? [],
    displayMessage,
    continuation,
    activeBrowserUrl: null,
    activeBrowserPageId: null,
    activePageContext: false,
    ...(continuation === 'native_setup_complete' && { nativeWorkspace: options.nativeWorkspace }),
    ...(continuation === 'connection_setup_complete' && { connectionSelection: options.connectionSelection }),
    ...(options.providerRouteChoice === 'browser' && { providerRouteChoice: 'browser' }),
    sourceWebsiteUrl: null,
    goalEffect: options.goalEffect === 'read' ? 'read' : null,
    privateSession,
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
    entrySurface: entrySurface(options, isFollowUp),
  };
}

function entrySurface({ entrySurface, fromHome }: TaskTurnOptions, isFollowUp: boolean): EntrySurface {
  if (entrySurface) return entrySurface;
  if (isFollowUp) return 'task_follow_up';
  return fromHome ? 'home' : 'task_workspace';
}
