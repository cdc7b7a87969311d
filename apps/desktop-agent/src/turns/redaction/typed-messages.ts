// A conversation shows and keeps its messages without their secrets. While the application runs, a message that comes
// back like that, to be tried again or as what was said before, is still known as it was typed.

import { textOf } from '#shared/checks.ts';
import { oneLine } from '#shared/text/one-line.ts';
import { redactMessage } from './message.ts';

const MOST = 20;

const keptForm = (text: string, threadId: string) => oneLine(redactMessage(text, threadId));

export function asTyped(text: unknown, typed: readonly string[], threadId: string): string {
  const said = textOf(text);
  if (!said.includes('[redacted')) return said;
  const kept = keptForm(said, threadId);
  return typed.findLast((message) => keptForm(message, threadId) === kept) ?? said;
}

/** The messages with secrets, with this one if it has any. */
export function withTyped(message: string, typed: readonly string[], threadId: string): readonly string[] {
  const isKnown = redactMessage(message, threadId) === message || typed.at(-1) === message;
  return isKnown ? typed : [...typed, message].slice(-MOST);
}
