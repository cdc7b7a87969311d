import type { ToldMessage } from '../../ai/facts/told.ts';
import { cutWords } from '../../ai/told-words.ts';
import { isRecord, listOf, membersOf, textOf, type Unread, type UnreadMembers } from '../../checks.ts';
import { latestMessages } from '../../turns/latest-messages.ts';
import { breaksOff, unfinishedAnswer } from '../../turns/unfinished-answer.ts';
import type { FeatureContextBudget } from './feature-context.ts';

interface HistoryLimits {
  readonly messages: number;
  readonly textChars: number;
}

export interface HistoryMessage {
  role: 'user' | 'assistant';
  text: string;
}

/** The latest messages of a conversation as plain text. */
export function compactTextHistory(items: unknown, limits: HistoryLimits): HistoryMessage[] {
  return spokenMessages(items, limits, (item) => item.text).map(({ role, text }) => ({ role, text }));
}

/** The latest messages of a conversation with the first of their sources and actions. */
export function compactConversationContext(items: unknown, limits: FeatureContextBudget<'conversation'>) {
  const told = spokenMessages(items, limits, (item) => item.text || item.content, true);
  return told.map(({ role, text, item }) => ({
    role,
    ...('content' in item ? { content: text } : { text }),
    ...(Array.isArray(item.sources) && { sources: item.sources.slice(0, limits.sources) }),
    ...(Array.isArray(item.actions) && { actions: item.actions.slice(0, limits.actions) }),
  }));
}

/** The latest steps of a workspace agent, each whole but for a long result. */
export function compactWorkspaceHistory(
  items: unknown,
  limits: FeatureContextBudget<'workspace'>,
): unknown[] {
  return listOf(items)
    .slice(-limits.messages)
    .map((item) => {
      if (!isRecord(item) || !item.result) return item;
      const result = membersOf(item.result);
      return { ...item, result: { ...result, text: textOf(result.text).slice(0, limits.textChars) } };
    });
}

interface BrowserTaskContext {
  readonly conversation?: unknown;
}

/** A task's context within the limits. The person's newest message is what is to be done, and stays whole. */
export function compactBrowserTaskContext<Context extends BrowserTaskContext>(
  context: Context,
  limits: FeatureContextBudget<'browserTask'>,
) {
  return { ...context, conversation: compactTextHistory(context.conversation, limits) };
}

function spokenMessages(
  items: unknown,
  limits: HistoryLimits,
  textIn: (item: UnreadMembers<ToldMessage>) => unknown,
  keepsTexts = false,
) {
  const latest = latestMessages(listOf(items), limits.messages).map((item) =>
    membersOf(item as Unread<ToldMessage>),
  );
  const whole = keepsTexts ? textsInWork(latest) : [];
  return latest.flatMap((item) => {
    const { role } = item;
    if (role !== 'user' && role !== 'assistant') return [];
    const words = textOf(textIn(item)).trim();
    const text = whole.includes(item) ? words : cutWords(words, limits.textChars);
    return text ? [{ role, text, item } as const] : [];
  });
}

/**
 * The person's newest message, which may hold the text that they want corrected. Where that took more than one answer,
 * the text stands further up, and the rest of it can only be written with all of both.
 */
function textsInWork<Message extends UnreadMembers<ToldMessage>>(messages: readonly Message[]) {
  const newest = messages.findLast(({ role }) => role === 'user');
  const unfinished = unfinishedAnswer(messages);
  return unfinished ? [newest, unfinished.source, ...messages.filter(breaksOff)] : [newest];
}
