import { withShown } from '#shared/ai/told-words.ts';
import { isOneOf, type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { FeatureContextBudget } from '#shared/policy/context/feature-context.ts';
import type { SaidMessage } from '#shared/turns/history.ts';
import { parseSecureUrl } from '#shared/web/web-url.ts';
import { shownProposals } from './shown-proposals.ts';

type RedactText = (value: unknown) => string;
type ConversationBudget = FeatureContextBudget<'conversation'>;

/** Reads the conversation as a page sent it. Only a list needs the budget, which may be unavailable. */
export function sanitizeConversationMessages(
  messages: unknown,
  budget: () => ConversationBudget,
  redactText: RedactText = textOf,
): SaidMessage[] {
  if (!Array.isArray(messages)) return [];
  const limits = budget();
  const newest = messages.slice(-limits.messages);
  const shown = shownProposals(newest);
  return newest.flatMap((message, at) => saidMessage(membersOf(message), limits, redactText, shown[at]));
}

function saidMessage(
  message: JsonRecord,
  limits: ConversationBudget,
  redactText: RedactText,
  shown: unknown,
): SaidMessage[] {
  const { role } = message;
  const said = redactText(message.text).trim();
  if (!isOneOf(role, ['user', 'assistant'] as const) || !said) return [];
  if (role === 'user') return [{ role, text: said }];
  const text = shown ? withShown(said, shown) : said;

  const sources = records(message.sources, limits.sources).flatMap((source) =>
    saidSource(source, redactText),
  );
  const actions = records(message.actions, limits.actions).flatMap((action) =>
    saidAction(action, redactText),
  );
  return [{ role, text, ...(sources.length > 0 && { sources }), ...(actions.length > 0 && { actions }) }];
}

function saidSource(source: JsonRecord, redactText: RedactText) {
  const url = parseSecureUrl(source.url);
  if (!url) return [];
  const title = redactText(source.title || source.label || url.hostname)
    .trim()
    .slice(0, 500);
  return title ? [{ title, url: url.href.slice(0, 2000) }] : [];
}

function saidAction(action: JsonRecord, redactText: RedactText) {
  const label = redactText(action.label || action.command)
    .trim()
    .slice(0, 500);
  const command = redactText(action.command).trim().slice(0, 2000);
  return label && command ? [{ label, command }] : [];
}

const records = (value: unknown, most: number) => listOf(value).slice(0, most).map(membersOf);
