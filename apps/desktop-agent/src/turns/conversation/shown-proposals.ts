import { isRecord, type JsonRecord, listOf, membersOf, pick } from '#shared/checks.ts';

const ROOM_CHARS = 6000;

/**
 * Of each message what it had put before the person, once that is decided: "Try again" and "The same to Eva" mean just
 * that. What is too long isn't told: half a letter would be sent as if it were all of it. The newest ones come first.
 */
export function shownProposals(messages: readonly unknown[], roomChars = ROOM_CHARS): string[] {
  let room = Math.min(roomChars, ROOM_CHARS);
  const newestFirst = messages.toReversed().map((message) => {
    const { shown } = membersOf(membersOf(message).decision);
    const content = contentOf(membersOf(shown).approvalPreview);
    const text = content ? `Shown for approval: ${JSON.stringify(content)}` : '';
    if (text.length > room) return '';
    room -= text.length;
    return text;
  });
  return newestFirst.toReversed();
}

/** As the step's own inputs, where the card has them. */
function contentOf(preview: unknown): unknown {
  const { messages, event, text, requests, fields } = membersOf(preview);
  if (Array.isArray(messages)) return messages.map(mailOf);
  if (isRecord(event)) return event;
  if (typeof text === 'string') return { text };
  return [requests, fields].find((list) => listOf(list).length > 0);
}

const mailOf = (mail: unknown): JsonRecord => pick(membersOf(mail), ['recipient', 'subject', 'body']);
