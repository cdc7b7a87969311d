import { asBeginning, partsOf, withShown } from '#shared/ai/told-words.ts';
import { isRecord, type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import { mapMembers } from './map-members.ts';

const BRIEF_CHARS = 120;

export const isLong = (text: string) => text.length > 2 * BRIEF_CHARS;

/** The beginning of a text, by which one that is meant can be found and quoted. */
export const inBrief = (text: string) => asBeginning(text.slice(0, BRIEF_CHARS).toWellFormed());

/**
 * The facts with each long text once, and else by its beginning. A letter that waits for approval is the result of one step,
 * the content of the next and what a card shows: all that would leave a small context no room for a better one.
 */
export function withTextsOnce(facts: JsonRecord): JsonRecord {
  const { conversationMessages, taskEvidence } = facts;
  const once = mapMembers(facts, stepsOnce);
  if (!Array.isArray(conversationMessages) || !taskEvidence) return once;
  return {
    ...once,
    conversationMessages: conversationMessages.map((message) => {
      const { said, shown } = partsOf(textOf(membersOf(message).text));
      if (shown === undefined) return message;
      return { ...membersOf(message), text: withShown(said, briefWhereTold(shown, taskEvidence)) };
    }),
  };
}

function stepsOnce(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(stepsOnce);
  if (!isRecord(value)) return value;
  const { answer, ...others } = value;
  if (answer && answer === others.message) return stepsOnce(others);
  const { outputs, pendingStep } = value;
  const isTask = isRecord(outputs) && isRecord(pendingStep);
  return mapMembers(isTask ? { ...value, outputs: briefWhereTold(outputs, pendingStep) } : value, stepsOnce);
}

function briefWhereTold(value: unknown, elsewhere: unknown): unknown {
  const told = JSON.stringify(elsewhere);
  return brief(value);

  function brief(part: unknown): unknown {
    if (Array.isArray(part)) return part.map(brief);
    if (isRecord(part)) return mapMembers(part, brief);
    return typeof part === 'string' && isLong(part) && told.includes(JSON.stringify(part))
      ? inBrief(part)
      : part;
  }
}
