import { isFilledText } from '#shared/checks.ts';
import type { TaskHistoryEntry } from '#shared/turns/history.ts';
import type { TaskExecutionCollaborators } from '../../../../contracts/features/task-execution-collaborators.ts';
import type { ExecutionScopeEntry, WorkspaceTurn } from '../../../../contracts/features/task-session.ts';
import type { TaskResult, TaskTurnOptions } from '../../../../contracts/features/task-turn.ts';
import type { TaskTabRecord, TaskTabSnapshot } from '../../../../contracts/globals/task-tabs.ts';
import { userMessageIdFor } from '../../../core/user-message-id.ts';
import type { TurnParts } from '../turn/turn-types.ts';

/** A turn of a task that lives in a document tab of its own, on screen or not. */
export interface DocumentTurn {
  readonly taskId: string;
  readonly turnId: string;
  readonly message: string;
  readonly displayText: string;
  readonly options: TaskTurnOptions;
  readonly tab: TaskTabRecord;
  /** The task with the user's message in it. */
  readonly entry: TaskHistoryEntry;
  readonly execution: TaskResult['execution'];
  readonly working: TaskResult;
  readonly isFollowUp: boolean;
  readonly privateSession: boolean;
  readonly scope: ExecutionScopeEntry;
  readonly record: WorkspaceTurn;
  /** Whether the tab still shows the document that the turn began in. */
  readonly isDocumentOpen: () => boolean;
}

export function openDocumentTurn(
  page: TaskExecutionCollaborators,
  parts: TurnParts,
  tab: TaskTabRecord,
  stored: TaskTabSnapshot,
  message: string,
  given: TaskTurnOptions,
): DocumentTurn {
  const { taskId, agentDocument, incognito: privateSession } = tab;
  const turnId = page.history.createTaskHistoryId();
  const displayText = parts.redactSensitiveMessage(given.displayMessage || message);
  const options = { ...given, userMessageId: messageId(message, given) };

  const previous = stored.result as TaskResult | null | undefined;
  const execution = turnExecution(previous, given);
  const working = parts.workingTaskResult(previous, execution?.jobSearchState, execution);

  const scope = page.taskExecutionScopes.start(taskId, 'workspace', { turnId });
  const record = { execution: scope, cancelled: false, stopResponse: () => false };
  page.taskRuntime.workspaceTurns.set(taskId, record);
  parts.syncWorkspaceGenerationControl();
  return {
    taskId,
    turnId,
    message,
    displayText,
    options,
    tab,
    entry: turnEntry(tab, stored, turnId, displayText, given),
    execution,
    working,
    isFollowUp: Boolean(stored.lastTurnId),
    privateSession,
    scope,
    record,
    isDocumentOpen() {
      const current = page.taskTabs.get(taskId);
      return current !== undefined && current.agentDocument === agentDocument;
    },
  };
}

function messageId(message: string, options: TaskTurnOptions): string | undefined {
  if (options.suppressInitialUserMessage) return undefined;
  const hasMessage = isFilledText(message) || Boolean(options.attachments?.length);
  return userMessageIdFor({ hasMessage, options }) ?? undefined;
}

function turnExecution(
  previous: TaskResult | null | undefined,
  { pendingExecution, agentBrief }: TaskTurnOptions,
): TaskResult['execution'] {
  const execution = pendingExecution ?? previous?.execution ?? { presentation: 'conversation' };
  return agentBrief ? ({ ...execution, agentBrief } as TaskResult['execution']) : execution;
}

function turnEntry(
  { taskId, title, incognito: privateSession }: TaskTabRecord,
  stored: TaskTabSnapshot,
  lastTurnId: string,
  text: string,
  { taskTitle, suppressInitialUserMessage }: TaskTurnOptions,
): TaskHistoryEntry {
  const messages = stored.messages ?? [];
  return {
    startedAt: new Date().toISOString(),
    browserContext: null,
    ...stored,
    id: taskId,
    revision: (stored.revision ?? 0) + 1,
    lastTurnId,
    title: taskTitle || title,
    command: stored.command || text,
    messages: suppressInitialUserMessage ? messages : [...messages, { role: 'user', text }],
    pendingInteraction: null,
    streamingText: '',
    privateSession,
    updatedAt: new Date().toISOString(),
  };
}
