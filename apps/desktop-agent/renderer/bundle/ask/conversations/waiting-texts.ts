// What the person has written beside a page, and nobody has answered yet.
import { type TextBesidePage, withTakenBack } from '#shared/tasks/unsent-text.ts';
import type { AskThread } from '../../../contracts/ask/session.ts';
import type { ChatAttachment, WithAttachments } from '../../../contracts/tasks/composer/chat-attachments.ts';
import { registry } from '../../core/registry.ts';

/** The files beside pages. Without that feature there are none. */
export const attachments = () => registry.getFeature('chatAttachments');

/**
 * The conversation beside a tab. If nobody has looked at that since a restart, it is known only by what was
 * written for it.
 */
export const conversationIdOf = ({ threadId, leftIn = '' }: AskThread): string => threadId || leftIn;

/** All that the person has written there and nobody has answered: the queue, then the field. */
const unsentTextOf = (thread: AskThread) => withTakenBack(queuedIn(thread).texts, thread.draft);

/** What the person has asked there behind a turn at work. */
function queuedIn({ queue }: AskThread): { texts: readonly string[]; files: readonly ChatAttachment[] } {
  const asked = queue.filter(({ options }) => !options.suppressInitialUserMessage);
  return {
    texts: asked.map(({ command }) => command),
    files: asked.flatMap(({ options }) => options.attachments ?? []),
  };
}

/**
 * Takes back the text of all that waits beside a page. The files of what was queued are again with those of
 * the field.
 */
export function takeBackAll(viewId: string, thread: AskThread): string {
  attachments()?.putBack(queuedIn(thread).files, viewId);
  return unsentTextOf(thread);
}

/** All that waits beside a page, as it is kept for the time after this window. */
export function waitingIn(viewId: string, thread: AskThread): WithAttachments<TextBesidePage> {
  const { chatKey, spaceId, threadId } = thread;
  const text = unsentTextOf(thread);
  const { texts, files: queuedFiles } = queuedIn(thread);
  const files = [...queuedFiles, ...(attachments()?.files(viewId) ?? [])];
  // Which file belongs to which question is no longer known there: the person sends those themselves.
  const queued = texts.length > 0 && queuedFiles.length === 0 ? { threadId, texts } : undefined;
  const place = { viewId, chatKey, spaceId, threadId: conversationIdOf(thread) };
  return { ...place, text, attachments: files, ...(queued && { queued }) };
}

/** The same in a list, which is empty when nothing waits. */
export function allUnsent(viewId: string, thread: AskThread): WithAttachments<TextBesidePage>[] {
  const unsent = waitingIn(viewId, thread);
  return unsent.text || unsent.attachments?.length ? [unsent] : [];
}
