import { isDeepStrictEqual } from 'node:util';
import { listOf, membersOf, pick } from '#shared/checks.ts';
import { isOnlyBegun } from '#shared/tasks/only-begun.ts';
import { isUserStoppedResult } from '#shared/tasks/stopped-result.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import type { SavedMessage, TaskHistoryEntry } from '#shared/turns/history.ts';
import { answerQuestion, continueConversation, joinConversations } from './join-messages.ts';

export interface HistoryWriter {
  /** A page may change everything but the result of a turn that has ended. */
  preserveExecution?: boolean;
  /** Only of a turn that has ended: whether none has begun in its thread since. */
  isCurrentTurn?: boolean;
}

/**
 * What an entry makes of the stored one. A task has several writers: the pages that show it, its turns, the shortcut. Each
 * names the revision that it has seen, or one more where it begins a turn. Whoever knew all that is stored may replace
 * it; what anybody else brings is added, and raises the revision, so that the pages learn of it.
 */
export function nextHistoryEntry(
  stored: TaskHistoryEntry | null,
  incoming: TaskHistoryEntry,
  { preserveExecution = false, isCurrentTurn }: HistoryWriter = {},
): TaskHistoryEntry {
  if (!stored) return incoming;
  const lead = revisionOf(incoming) - revisionOf(stored);
  const isFinishedTurn = isCurrentTurn !== undefined;

  if (lead <= 0 && isOtherTurn(stored, incoming, isFinishedTurn)) {
    if (!isFinishedTurn) return withPageOfOtherTurn(stored, incoming);
    // The page is already on to its next turn, whose picture has all that the page knows.
    const isOvertaken = incoming.revision !== undefined && lead < 0 && isWorking(stored);
    if (isOvertaken) return withMessages(stored, answerQuestion(stored.messages, incoming.messages));
    // Some callers count no revisions, and each window counts from where it opened the task.
    const messages = continueConversation(stored.messages, incoming.messages);
    return withMessages(stored, messages, isCurrentTurn ? nextTurn(stored, incoming) : stored);
  }
  if (lead < 0) {
    if (settles(stored, incoming)) return mergeCompletedHistoryTurn(stored, incoming);
    return withMessages(stored, joinConversations(stored.messages, incoming.messages));
  }
  const isOpen =
    !preserveExecution ||
    isConnecting(stored, incoming) ||
    isSameRun(stored, incoming) ||
    endsEarlierRun(stored, incoming) ||
    closesQuestions(stored, incoming) ||
    endsTeaching(stored, incoming);
  if (isOpen || !hasSettledTurn(stored, incoming, lead)) return incoming;
  return { ...incoming, lastTurnId: stored.lastTurnId, result: stored.result };
}

/** The entry of a turn that has ended, made of its end and a newer picture of it at work. */
export function mergeCompletedHistoryTurn(
  { draft, ...working }: TaskHistoryEntry,
  completed: TaskHistoryEntry,
): TaskHistoryEntry {
  return {
    ...working,
    ...completed,
    ...(pick(working, BEGINNING) as Pick<TaskHistoryEntry, (typeof BEGINNING)[number]>),
    messages: joinConversations(working.messages, completed.messages),
  };
}

/**
 * The stored entry with what a page adds that has not seen all of it. A question that it has just put makes its turn
 * the latest.
 */
function withPageOfOtherTurn(stored: TaskHistoryEntry, page: TaskHistoryEntry): TaskHistoryEntry {
  const messages = joinConversations(stored.messages, page.messages);
  const isAsked = messages.length > (stored.messages?.length ?? 0) && messages.at(-1)?.role === 'user';
  const isNext = isAsked && isWorking(page) && !isWorking(stored);
  return withMessages(stored, messages, isNext ? nextTurn(stored, page) : stored);
}

function withMessages(
  stored: TaskHistoryEntry,
  messages: SavedMessage[],
  next: TaskHistoryEntry = stored,
): TaskHistoryEntry {
  if (next === stored && isDeepStrictEqual(messages, stored.messages ?? [])) return stored;
  return { ...next, messages, revision: revisionOf(stored) + 1 };
}

const BEGINNING = ['title', 'command', 'startedAt', 'browserContext', 'browserSiteKey', 'revision'] as const;

/**
 * The entry of the next turn in a stored task. It did not know how the task began: it stays the one that it continues.
 */
function nextTurn(stored: TaskHistoryEntry, turn: TaskHistoryEntry): TaskHistoryEntry {
  const { presentation, pendingInteraction, ...task } = stored;
  return {
    ...task,
    ...turn,
    ...(pick(stored, BEGINNING) as Pick<TaskHistoryEntry, (typeof BEGINNING)[number]>),
  };
}

/**
 * Whether an entry is of another turn than the stored one. A page that names no turn may mean that one; the end of a
 * turn is never that of another.
 */
function isOtherTurn(
  { lastTurnId: known }: TaskHistoryEntry,
  { lastTurnId: named }: TaskHistoryEntry,
  isFinishedTurn: boolean,
): boolean {
  return known !== named && (isFinishedTurn || Boolean(known && named));
}

function settles(stored: TaskHistoryEntry, incoming: TaskHistoryEntry): boolean {
  const isSameTurn = Boolean(stored.lastTurnId) && stored.lastTurnId === incoming.lastTurnId;
  return isSameTurn && isWorking(stored) && !isWorking(incoming);
}

function hasSettledTurn(stored: TaskHistoryEntry, incoming: TaskHistoryEntry, lead: number): boolean {
  if (!stored.lastTurnId || !stored.result || isWorking(stored)) return false;
  return incoming.lastTurnId ? incoming.lastTurnId === stored.lastTurnId : lead === 0;
}

/**
 * Whether all of these are of the connection agent. It runs in the page, and keeps in its result how far it has come.
 */
function isConnecting(...entries: readonly TaskHistoryEntry[]): boolean {
  return entries.every(
    ({ result }) => actionFrom(membersOf(result?.execution).action) === 'mcp_connection_input',
  );
}

/**
 * Whether this goes on with the automation that waits. The page drives it: after each thing that it waits for, its turn
 * goes on.
 */
function isSameRun({ result: waiting }: TaskHistoryEntry, { result }: TaskHistoryEntry): boolean {
  const { workflowRunId } = membersOf(waiting?.execution);
  const isNamed = Boolean(workflowRunId) && workflowRunId === membersOf(result?.execution).workflowRunId;
  return isNamed && waiting?.status === 'needs_input';
}

/**
 * Whether an automation has ended that had waited while something else was said and answered. How it ended is what came
 * last.
 */
function endsEarlierRun({ result: last, messages }: TaskHistoryEntry, { result }: TaskHistoryEntry): boolean {
  const { workflowRunId } = membersOf(result?.execution);
  const hasEnded = result?.status === 'completed' || result?.status === 'blocked';
  const hasWaited = listOf(messages).some((message) => membersOf(message).waitingRunId === workflowRunId);
  return Boolean(workflowRunId) && hasEnded && hasWaited && last?.status === 'completed';
}

/** Whether the person has closed the form in which the page asks for what an automation needs. */
function closesQuestions(stored: TaskHistoryEntry, { result }: TaskHistoryEntry): boolean {
  return (
    actionFrom(membersOf(stored.result?.execution).action) === 'workflow_input' && isUserStoppedResult(result)
  );
}

/**
 * Whether this is the test of a recording, with which teaching ends. The page makes the recording, and has it tested.
 */
function endsTeaching({ result: begun }: TaskHistoryEntry, { result }: TaskHistoryEntry): boolean {
  const isTest = actionFrom(membersOf(result?.execution).action) === 'recorded_workflow_replay';
  return isTest && isOnlyBegun(begun);
}

const isWorking = ({ result }: TaskHistoryEntry) => result?.status === 'working';
const revisionOf = ({ revision }: TaskHistoryEntry) => Number(revision) || 0;
