/*
 * Turns messages of unknown shape into the user and assistant messages that the AI is told. The
 * newest are picked first, then paired by position with what their decided proposals had shown,
 * and each is read into one message or none. Texts, titles, labels and commands pass through
 * `redactText` before they are trimmed or cut.
 */
import { withShown } from '#shared/ai/told-words.ts';
import { isOneOf, listOf, membersOf, textOf, type Unread, type UnreadMembers } from '#shared/checks.ts';
import type { FeatureContextBudget } from '#shared/policy/context/feature-context.ts';
import type { AnswerSource, SaidMessage, SavedMessage } from '#shared/turns/history.ts';
import { latestMessages } from '#shared/turns/latest-messages.ts';
import { parseSecureUrl } from '#shared/web/web-url.ts';
import { shownProposals } from './shown-proposals.ts';

type SavedAction = NonNullable<SavedMessage['actions']>[number];
type RedactText = (value: unknown) => string;
type ConversationBudget = FeatureContextBudget<'conversation'>;

/**
 * Reads the conversation as a page sent it, with what the new request is about. Only a list needs the budget, which may be
 * unavailable.
 */
export function sanitizeConversationMessages(
  messages: unknown,
  budget: () => ConversationBudget,
  redactText: RedactText = textOf,
  request?: string,
): SaidMessage[] {
  if (!Array.isArray(messages)) return [];
  const limits = budget();
  const newest = latestMessages(messages, limits.messages, request);
  // Worked out from `newest`, not from `messages`, so that `shown[at]` belongs to the message at
  // the same index. Dropping entries between the two steps would pair proposals with the wrong
  // messages.
  const shown = shownProposals(newest);
  return newest.flatMap((message, at) =>
    saidMessage(membersOf(message as Unread<SavedMessage>), limits, redactText, shown[at]),
  );
}

function saidMessage(
  message: UnreadMembers<SavedMessage>,
  limits: ConversationBudget,
  redactText: RedactText,
  shown: unknown,
): SaidMessage[] {
  const { role } = message;
  const said = redactText(message.text).trim();
  // An empty list makes `flatMap` drop the message, here for another role or when no text is left.
  if (!isOneOf(role, ['user', 'assistant'] as const) || !said) return [];
  if (role === 'user') return [{ role, text: said }];
  const text = shown ? withShown(said, shown) : said;

  // The limit applies before the check: with a limit of 3 and one unusable link among the first
  // three, two are told and the fourth is not tried.
  const sources = listOf(message.sources)
    .slice(0, limits.sources)
    .flatMap((source) => saidSource(membersOf(source), redactText));
  const actions = listOf(message.actions)
    .slice(0, limits.actions)
    .flatMap((action) => saidAction(membersOf(action), redactText));
  return [{ role, text, ...(sources.length > 0 && { sources }), ...(actions.length > 0 && { actions }) }];
}

function saidSource(source: UnreadMembers<AnswerSource>, redactText: RedactText) {
  const url = parseSecureUrl(source.url);
  if (!url) return [];
  const title = redactText(source.title || source.label || url.hostname)
    .trim()
    .slice(0, 500);
  return title ? [{ title, url: url.href.slice(0, 2000) }] : [];
}

function saidAction(action: UnreadMembers<SavedAction>, redactText: RedactText) {
  // Redacted whole and cut afterwards, so that `redactText` never sees half a secret.
  const label = redactText(action.label || action.command)
    .trim()
    .slice(0, 500);
  const command = redactText(action.command).trim().slice(0, 2000);
  return label && command ? [{ label, command }] : [];
}
