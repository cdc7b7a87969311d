import { isFilledText, isRecord, listOf } from '../checks.ts';

/** What the person has written and not sent, or sent only into the queue behind a turn. */
export type UnsentText = TextInTasks | TextBesidePage | TextOfTodo;

/** In the composer of a task or of Home. */
export interface TextInTasks {
  /** None for Home. */
  readonly taskId: string | null;
  readonly text: string;
}

/** In Ask. */
export interface TextBesidePage {
  readonly viewId: string;
  /** The site and the Space that it is meant for. */
  readonly chatKey: string;
  readonly spaceId?: string | null;
  readonly text: string;
}

/** The to-do that is being written on the Tasks page. */
export interface TextOfTodo {
  readonly isTodo: true;
  readonly text: string;
}

/** Leaves out whatever is none. */
export const unsentTextsFrom = (value: unknown): UnsentText[] => listOf(value).filter(isUnsentText);

export const isBesidePage = (unsent: UnsentText): unsent is TextBesidePage => 'viewId' in unsent;

export const isTodo = (unsent: UnsentText): unsent is TextOfTodo => 'isTodo' in unsent;

export const isInTask = (unsent: UnsentText): boolean => 'taskId' in unsent && unsent.taskId !== null;

function isUnsentText(value: unknown): value is UnsentText {
  if (!isRecord(value) || !isFilledText(value.text)) return false;
  const { taskId, viewId, chatKey, spaceId = null } = value;
  if (value.isTodo === true) return true;
  if (viewId === undefined) return taskId === null || isFilledText(taskId);
  return isFilledText(viewId) && typeof chatKey === 'string' && (spaceId === null || isFilledText(spaceId));
}

/** What a message that has only attachments says. */
export const FILES_ONLY_MESSAGE = 'Please answer using the attached files.';

/** The draft once messages that waited are taken back: they go before what has been written since. */
export function withTakenBack(waiting: readonly string[], draft: string | undefined): string {
  return [...waiting.filter((text) => text !== FILES_ONLY_MESSAGE), draft].filter(Boolean).join('\n\n');
}

/** Files stay behind when a window ends. The text that comes back names them, so that it isn't sent without them unnoticed. */
export function withFilesNamed(text: string, names: readonly string[]): string {
  return [text, names.length > 0 && `(Attach again: ${names.join(', ')})`].filter(Boolean).join('\n\n');
}
