import { isFilledText } from '#shared/checks.ts';
import { askedText } from '#shared/tasks/asked-text.ts';
import type { HeldTask, TaskTabRecord, TaskTabSnapshot } from '../../../../contracts/globals/task-tabs.ts';
import type { TaskExecutionCollaborators } from '../../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskResult, TaskTurnOptions } from '../../../../contracts/tasks/task-turn.ts';
import { userMessageIdFor } from '../../../core/user-message-id.ts';
import type { HeldTurn, TurnHold } from '../turn/turn-hold.ts';
import type { TurnParts } from '../turn/turn-types.ts';

/** A turn of a task that lives in a document tab of its own, on screen or not. */
export interface DocumentTurn extends HeldTurn {
  readonly message: string;
  readonly displayText: string;
  readonly tab: TaskTabRecord;
  readonly execution: TaskResult['execution'];
  readonly isFollowUp: boolean;
  /** Whether the tab still shows the document that the turn began in. */
  readonly isDocumentOpen: () => boolean;
}

export function openDocumentTurn(
  page: TaskExecutionCollaborators,
  parts: TurnParts & Pick<TurnHold, 'take'>,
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

  return {
    ...parts.take(taskId, turnId),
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
  options: TaskTurnOptions,
): HeldTask {
  const { taskTitle, suppressInitialUserMessage } = options;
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
    messages: suppressInitialUserMessage
      ? messages
      : [...messages, { role: 'user', text: askedText(text, options.attachments) }],
    pendingInteraction: null,
    streamingText: '',
    privateSession,
    updatedAt: new Date().toISOString(),
  };
}
