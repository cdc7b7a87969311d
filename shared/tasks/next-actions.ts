import { isOneOf, listOf, membersOf, type UnreadMembers } from '../checks.ts';
import type { NextAction } from '../turns/execution.ts';

export const NEXT_ACTIONS_CONTRACT_VERSION = 1;

const MOST_ACTIONS = 4;

/** The suggestions of a result that may be shown: texts to send, which by themselves allow nothing. */
export function sanitizeNextActions(value: unknown): NextAction[] {
  return listOf(value).flatMap(toNextAction).slice(0, MOST_ACTIONS);
}

function toNextAction(value: unknown): NextAction[] {
  const { risk, ...words }: UnreadMembers<NextAction> = membersOf(value);
  const label = trimmedWithin(words.label, 200);
  const command = trimmedWithin(words.command, 2000);
  if (!label || !command || !isOneOf(risk, ['read_only', 'navigation', 'draft'] as const)) return [];
  const reason = trimmedWithin(words.reason, 1000);
  return [{ label, command, risk, ...(reason !== null && { reason }) }];
}

function trimmedWithin(value: unknown, longest: number): string | null {
  if (typeof value !== 'string') return null;
  return value.trim().length <= longest ? value.trim() : null;
}
