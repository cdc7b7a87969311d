import { cutWords } from '#shared/ai/told-words.ts';
import { isRecord, listOf, membersOf, pick, textOf, type Unread } from '#shared/checks.ts';
import type { EmailMessage } from '#shared/integrations/contract.ts';
import { mapTexts } from '#shared/secrets/hide-secrets.ts';
import { ANY_MASK } from '#shared/secrets/typed-secrets.ts';
import type { SavedMessage } from '#shared/turns/history.ts';
import type { ApprovalPreview, ShownEdit } from '#shared/turns/proposal.ts';
import { redactKeptText, redactTaskText } from '../redaction/message.ts';

const ROOM_CHARS = 6000;
const SHORT_CHARS = 160;

/**
 * What each message had put before the person, once that is decided: "Try again", "Save it after all" and
 * "The same to Eva" mean just that. The newest one is told however long it is, and others while there is
 * room: half a letter would be sent as if it were all of it.
 */
export function shownProposals(messages: readonly unknown[]): unknown[] {
  let room = ROOM_CHARS;
  let isNewest = true;
  const newestFirst = messages.toReversed().map((message) => {
    const { shown } = membersOf(membersOf(message as Unread<SavedMessage>).decision);
    const content = contentOf(membersOf(shown).approvalPreview);
    if (!content) return undefined;
    if (isNewest) {
      isNewest = false;
      return content;
    }
    const { length } = JSON.stringify(content);
    if (length > room) return undefined;
    room -= length;
    return content;
  });
  return newestFirst.toReversed();
}

/**
 * What tells a step from another that does the same, when there is no room for all that it sends. Secrets are hidden in
 * it: of one that is cut in two nobody could tell any more that it is one.
 */
export function contentInShort(preview: unknown, threadId?: string): string {
  const { messages, fields } = membersOf(preview as Unread<ApprovalPreview>);
  const mails = listOf(messages).map((mail) => textOf(membersOf(mail).subject));
  const values = listOf(fields)
    .map(membersOf)
    .map(({ label, value }) => `${textOf(label)}: ${textOf(value)}`);
  const content = [...mails, ...values].filter(Boolean).join('; ').replace(/\s+/g, ' ');
  return cutWords(redactTaskText(content, threadId) ?? '', SHORT_CHARS);
}

/**
 * The lines of a card that tell a secret, with a mask in its place. What the person corrects there is secret, too, though
 * an app or a page may have told it.
 */
export function secretsShown(preview: unknown, threadId: string): string[] {
  const lines: string[] = [];
  mapTexts(preview, (text, name = '') => {
    const kept = redactKeptText(`${name}: ${text}`, threadId);
    lines.push(...kept.split('\n').filter((line) => ANY_MASK.test(line)));
    return text;
  });
  return lines;
}

/** The content of a card, as the step's own inputs, where the card has them. */
export function contentOf(preview: unknown): unknown {
  const { messages, event, text, changes, edits, requests, fields, isCut, before } = membersOf(
    preview as Unread<ApprovalPreview>,
  );
  if (Array.isArray(messages)) return listOf(messages).map(mailOf);
  if (isRecord(event)) return event;
  // "Put the fifth back" means a line that only the changes hold.
  if (typeof text === 'string') return { text, ...(changes ? { changes } : {}) };
  if (Array.isArray(edits)) return listOf(edits).map(editOf);
  // A mail goes to its provider in a code that nobody reads.
  const told = isCut ? [requests, fields] : [fields, requests];
  const sent = told.find((list) => listOf(list).length > 0);
  const records = listOf(before).map((value) => ({ label: 'Before this', value }));
  return sent && records.length > 0 ? [...listOf(sent), ...records] : sent;
}

const editOf = (edit?: Unread<ShownEdit>) =>
  pick(membersOf(edit), ['edit_type', 'find_text', 'replacement_text']);
const mailOf = (mail?: Unread<EmailMessage>) => pick(membersOf(mail), ['recipient', 'subject', 'body']);
