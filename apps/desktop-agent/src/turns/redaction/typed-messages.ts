import { textOf } from '#shared/checks.ts';
import { redactKeptText } from './message.ts';

/**
 * A conversation shows and keeps its messages without their secrets. While the application runs, a message that comes
 * back like that, to be tried again or as what was said before, is known by that form for what was typed.
 */
export type TypedMessages = Readonly<Record<string, string>>;

const MOST = 20;

const keptForm = (text: string) => redactKeptText(text).replace(/\s+/g, ' ').trim();

export function asTyped(text: unknown, typed: TypedMessages): string {
  const said = textOf(text);
  return (said.includes('[redacted') && typed[keptForm(said)]) || said;
}

/** With this message, if it has secrets. */
export function withTyped(message: string, typed: TypedMessages): TypedMessages {
  if (redactKeptText(message) === message) return typed;
  const { [keptForm(message)]: _before, ...others } = typed;
  return Object.fromEntries([...Object.entries(others).slice(1 - MOST), [keptForm(message), message]]);
}
