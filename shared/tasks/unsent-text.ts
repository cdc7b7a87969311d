import { isFilledText, isRandomUuid, listOf, membersOf, type Unread } from '../checks.ts';
import { typedText } from './asked-text.ts';

/** What the person has written and not sent, or sent only into the queue behind a turn. */
export type UnsentText = TextInTasks | TextBesidePage | TextOfTodo;

/** A file that waits with a text. The host keeps what is in it under this id. */
export interface UnsentFile {
  readonly id: string;
  readonly filename: string;
  readonly mimeType: string;
  readonly size: number;
}

/** Under what a text was sent. It is unsent only if the runtime has never had that. */
export interface SentTurn {
  readonly taskId: string;
  readonly turnId: string;
}

/** What was typed in the composer of a task or of Home, and not sent. */
export interface TextInTasks {
  /** None for Home. */
  readonly taskId: string | null;
  readonly text: string;
  readonly files?: readonly UnsentFile[];
  readonly sentAs?: SentTurn;
}

/** What was typed in Ask, beside a page, and not sent. */
export interface TextBesidePage {
  readonly viewId: string;
  /** The site and the Space that it is meant for. */
  readonly chatKey: string;
  readonly spaceId?: string | null;
  /** The conversation in which it is written; empty for a new chat. Earlier versions didn't keep it. */
  readonly threadId?: string;
  readonly text: string;
  readonly files?: readonly UnsentFile[];
  readonly sentAs?: SentTurn;
  /** Goes along with its page, and never onto the disk. */
  readonly isPrivate?: boolean;
  /** Of a private page: all that was said there, as JSON. No history has it. */
  readonly conversation?: string;
  /** With what the text begins was asked already, and goes on waiting in its next window. */
  readonly queued?: QueuedBesidePage;
  /** The page is closed: its text waits for the tab to be reopened, or for its conversation. */
  readonly closed?: ClosedPage;
}

export interface ClosedPage {
  readonly url: string;
  /** Empty for a new chat. */
  readonly threadId: string;
}

export interface QueuedBesidePage {
  /** The conversation in which a turn works. */
  readonly threadId: string;
  readonly texts: readonly string[];
}

/** A to-do that is being written on the Tasks page, or saved. */
export interface TextOfTodo {
  readonly isTodo: true;
  readonly text: string;
  /** When the person added it. It is unsent only if the list has none like it since. */
  readonly addedAt?: string;
}

/**
 * Told to a page of ours that is about to go: what was typed there has to be saved now. The page cancels the event as long
 * as that goes on.
 */
export const SAVE_TYPED = 'orvan-save-typed';

/** What stands in the fields of one of our forms, by their names. */
export type UnsentFieldTexts = Readonly<Record<string, string>>;

/** Leaves out whatever is none. */
export const unsentTextsFrom = (value: unknown): UnsentText[] => listOf(value).filter(isUnsentText);

export const isBesidePage = (unsent: UnsentText): unsent is TextBesidePage => 'viewId' in unsent;

export const isTodo = (unsent: UnsentText): unsent is TextOfTodo => 'isTodo' in unsent;

export const isInTask = (unsent: UnsentText): unsent is TextInTasks & { readonly taskId: string } =>
  'taskId' in unsent && unsent.taskId !== null;

/** The text as it stands in the field again once nobody knows how the turn before it has ended. */
export function withoutQueue(unsent: UnsentText): UnsentText {
  if (!isBesidePage(unsent)) return unsent;
  const { queued: _, ...rest } = unsent;
  return rest;
}

export const filesOf = (unsent: UnsentText): readonly UnsentFile[] =>
  ('files' in unsent && unsent.files) || [];

export const sentTurnOf = (unsent: UnsentText): SentTurn | undefined =>
  'sentAs' in unsent ? unsent.sentAs : undefined;

function isUnsentText(value: unknown): value is UnsentText {
  const unsent = membersOf(value as Unread<UnsentText>);
  if (typeof unsent.text !== 'string') return false;
  const { taskId, viewId, chatKey, spaceId = null, threadId: writtenIn = '' } = unsent;
  const files = listOf(unsent.files);
  const isEmpty = !(isFilledText(unsent.text) || isFilledText(unsent.conversation)) && files.length === 0;
  if (isEmpty || !files.every(isUnsentFile)) return false;
  if (unsent.isTodo === true) return true;
  const { taskId: sentTo, turnId } = membersOf(unsent.sentAs);
  if (unsent.sentAs !== undefined && !(isFilledText(sentTo) && isFilledText(turnId))) return false;
  if (viewId === undefined) return taskId === null || isFilledText(taskId);
  const { threadId, texts } = membersOf(unsent.queued);
  const isQueue = isFilledText(threadId) && listOf(texts).every((text) => typeof text === 'string');
  if (unsent.queued !== undefined && !isQueue) return false;
  const closed = membersOf(unsent.closed);
  const isClosedPage = typeof closed.url === 'string' && typeof closed.threadId === 'string';
  if (unsent.closed !== undefined && !isClosedPage) return false;
  if (typeof writtenIn !== 'string') return false;
  return isFilledText(viewId) && typeof chatKey === 'string' && (spaceId === null || isFilledText(spaceId));
}

function isUnsentFile(value: unknown): value is UnsentFile {
  const { id, filename, mimeType, size } = membersOf(value as Unread<UnsentFile>);
  const isNamed = typeof id === 'string' && isRandomUuid(id) && isFilledText(filename);
  return isNamed && typeof mimeType === 'string' && typeof size === 'number';
}

/** What a message that has only attachments says. */
export const FILES_ONLY_MESSAGE = 'Please answer using the attached files.';

/** What was in the field at Enter is sent; what is typed on while its files are still read is the next message. */
export function splitAtEnter(
  written: string,
  atEnter: string,
): { readonly text: string; readonly next: string } {
  if (!written.startsWith(atEnter)) return { text: written.trim(), next: '' };
  return { text: atEnter.trim(), next: written.slice(atEnter.length) };
}

/** The draft once messages that waited are taken back: they go before what has been written since. */
export function withTakenBack(waiting: readonly string[], draft: string | undefined): string {
  return [...waiting.filter((text) => text !== FILES_ONLY_MESSAGE), draft].filter(Boolean).join('\n\n');
}

/** Names files that have stayed behind, so that the text isn't sent without them unnoticed. */
export function withFilesNamed(text: string, names: readonly string[]): string {
  return [text, names.length > 0 && `(Attach again: ${names.join(', ')})`].filter(Boolean).join('\n\n');
}

/** A message that waited, to be written on. Tried again, it names files that only its conversation still has. */
export function waitingText(message: string, displayMessage = ''): string {
  const { text, names } = typedText(displayMessage);
  return withFilesNamed(text || message, names);
}
