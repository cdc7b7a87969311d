import { isRecord, membersOf, textOf } from '#shared/checks.ts';
import type {
  SavedMessage,
  TaskBrowserContext,
  TaskHistoryEntry,
  TaskHistoryResult,
} from '#shared/turns/history.ts';
import type { Turn } from './turn.ts';

/** A turn as the history keeps it: the task as the page knew it, with what came of the turn. */
export function turnHistoryEntry(turn: Turn, result: TaskHistoryResult): TaskHistoryEntry {
  const { request, threadId, turnId, execution } = turn;
  const { taskHistory: known, displayMessage: said } = request;
  return {
    ...(known as unknown as Partial<TaskHistoryEntry>),
    id: threadId,
    title: (textOf(known.title).trim() || said || 'Task').slice(0, 240),
    command: (textOf(known.command).trim() || said).slice(0, 4000),
    startedAt: textOf(known.startedAt) || execution.startedAt,
    updatedAt: new Date().toISOString(),
    messages: withMessage(Array.isArray(known.messages) ? known.messages : (request.messages ?? []), said),
    browserContext: isRecord(known.browserContext)
      ? (known.browserContext as unknown as TaskBrowserContext)
      : pageOf(request),
    result,
    lastTurnId: turnId,
  };
}

function withMessage(messages: unknown[], text: string): SavedMessage[] {
  const conversation = messages as SavedMessage[];
  const last = membersOf(messages.at(-1));
  // A page adds the names of the files that came along.
  if (!text || (last.role === 'user' && textOf(last.text).startsWith(text))) return conversation;
  return [...conversation, { role: 'user', text }];
}

function pageOf({ activePageContext, activeBrowserUrl }: Turn['request']): TaskBrowserContext | null {
  return activePageContext && activeBrowserUrl ? { kind: 'page_chat', url: activeBrowserUrl } : null;
}
