import { textOf } from '#shared/checks.ts';
import type { SavedMessage } from '#shared/turns/history.ts';
import { INTERRUPTED, INTERRUPTED_AT_WORK } from '#shared/turns/interrupted.ts';

type Messages = readonly SavedMessage[];

/**
 * Two pictures of one conversation put together: neither loses a question or an answer. A question with what followed it
 * counts as the same in both, also where a page words the answer otherwise. What only the second one has comes last.
 */
export function joinConversations(known: Messages = [], other: Messages = []): SavedMessage[] {
  const exchanges = exchangesOf(known);
  const missing: Messages[] = [];
  let next = 0;
  for (const exchange of exchangesOf(other)) {
    const at = exchanges.findIndex((same, index) => index >= next && isSameStart(same, exchange));
    if (at < 0) {
      missing.push(exchange);
      continue;
    }
    next = at + 1;
    exchanges[at] = joinExchange(exchanges[at] ?? [], exchange);
  }
  return [...exchanges, ...missing].flat();
}

/** Adds a turn that knew only a part of the conversation. A question asked before is a new one once it was answered. */
export function continueConversation(known: Messages = [], messages: Messages): SavedMessage[] {
  const start = Math.max(
    0,
    messages.findLastIndex(({ role }) => role === 'user'),
  );
  const [question, ...answer] = messages.slice(start);
  const joined = joinConversations(known, messages.slice(0, start));
  if (!question) return joined;
  return answerOpenQuestion(joined, question, answer) ?? [...joined, question, ...answer];
}

/** Adds the answer of a turn unless its question has one already. */
export function answerQuestion(known: Messages = [], messages: Messages): SavedMessage[] {
  const [question, ...answer] = exchangesOf(messages).at(-1) ?? [];
  return (question && answerOpenQuestion(known, question, answer)) ?? [...known];
}

function answerOpenQuestion(known: Messages, question: SavedMessage, answer: Messages) {
  const asked = known.findLastIndex((message) => isSame(message, question));
  const next = known[asked + 1];
  const isOpen = asked >= 0 && (next?.role !== 'assistant' || isInterrupted(next));
  const isReplaced = isInterrupted(next) && answer.length > 0;
  return isOpen ? known.toSpliced(asked + 1, isReplaced ? 1 : 0, ...answer) : undefined;
}

/** Each question with what was said until the next one. */
function exchangesOf(messages: Messages): Messages[] {
  const starts = messages.flatMap(({ role }, index) => (role === 'user' || index === 0 ? index : []));
  return starts.map((start, index) => messages.slice(start, starts[index + 1]));
}

function isSameStart([one]: Messages, [other]: Messages): boolean {
  if (one?.role === 'user' || other?.role === 'user') return isSame(one, other);
  return true;
}

/**
 * Joins two pictures of one question and its answers. A page knows of an answer what is shown beside its
 * text. What has become of an earlier step is no other wording of the answer that it came before.
 */
function joinExchange(known: Messages, other: Messages): Messages {
  if (isInterrupted(known[1]) && other.length > 1) return other;
  const left = [...other];
  const joined = known.map((message) => {
    const at = left.findIndex((same) => isLateOutcome(same) === isLateOutcome(message));
    const [same] = at < 0 ? [] : left.splice(at, 1);
    return { ...same, ...message };
  });
  return [...joined, ...left];
}

/**
 * Whether an answer tells of a step that was approved after something else had been asked. It begins with the
 * question that the step belongs to.
 */
const isLateOutcome = ({ role, text }: SavedMessage) => role === 'assistant' && textOf(text).startsWith('> ');

const isInterrupted = (message: SavedMessage | undefined) =>
  message?.role === 'assistant' &&
  [INTERRUPTED, INTERRUPTED_AT_WORK].some((end) => textOf(message.text).endsWith(end));

function isSame(one: SavedMessage | undefined, other: SavedMessage | undefined): boolean {
  return one?.role === other?.role && one?.text === other?.text;
}
