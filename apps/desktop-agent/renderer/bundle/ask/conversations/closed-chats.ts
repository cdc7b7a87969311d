import type { ClosedPage, TextBesidePage } from '#shared/tasks/unsent-text.ts';
import type { AskThread, AskView } from '../../../contracts/ask/session.ts';
import type { WithAttachments } from '../../../contracts/tasks/composer/chat-attachments.ts';
import type { ThreadStore } from './thread-store.ts';
import { allUnsent, attachments, conversationIdOf, takeBackAll } from './waiting-texts.ts';

interface ClosedChat {
  /** The address of the closed tab; `NO_TAB` for what was set aside, and waits for its conversation alone. */
  readonly url: string;
  readonly thread: AskThread;
  /** The id under which its files still wait. */
  readonly pageId: string;
}

const NO_TAB = '';
const MOST_KEPT = 25;

/** Conversations that no tab shows, with what was written in them and not sent, until they are opened again. */
export function createClosedChats(view: AskView, threads: ThreadStore) {
  /** The one closed last at the end. */
  const chats: ClosedChat[] = [];

  /** Puts text and files of a page that is gone before what stands beside this one already. */
  function putBefore(pageId: string, earlier: string, goneId: string): void {
    const files = attachments();
    if (files?.hasAttachments(pageId)) files.putBack(files.files(goneId), pageId);
    else files?.handOver(goneId, pageId);
    threads.patch(pageId, { draft: [earlier, threads.get(pageId).draft].filter(Boolean).join('\n\n') });
  }

  function takeTexts(pageId: string, from: readonly ClosedChat[]): void {
    for (const closed of from.toReversed()) {
      const { thread, pageId: closedId } = closed;
      // First, for whoever keeps what is unsent hears of every change beside the page.
      const emptied = closed.url === NO_TAB ? [] : [{ ...closed, thread: { ...thread, draft: '' } }];
      chats.splice(chats.indexOf(closed), 1, ...emptied);
      putBefore(pageId, thread.draft, closedId);
      attachments()?.forget(closedId);
    }
  }

  return Object.freeze({
    putBefore,

    /** Keeps the conversation of a tab that closes, with what waits in it. */
    keep(url: string, thread: AskThread, pageId: string): void {
      chats.push({ url, thread, pageId });
      const oldest = chats.length > MOST_KEPT ? chats.shift() : undefined;
      if (oldest) attachments()?.forget(oldest.pageId);
    },

    /** Takes out the conversation of the tab that was closed last at this address. */
    take(url: string): ClosedChat | undefined {
      const closed = chats.findLast((one) => one.url === url);
      if (closed) chats.splice(chats.indexOf(closed), 1);
      return closed;
    },

    /**
     * Puts text and files aside until their conversation, or a new chat on that site, is opened. Gives what stays in the
     * field.
     */
    setAside(viewId: string, thread: AskThread): string {
      const draft = takeBackAll(viewId, thread);
      const files = attachments()?.files(viewId) ?? [];
      if (view.isPrivate(viewId) || (!draft && files.length === 0)) return draft;
      const pageId = crypto.randomUUID();
      const threadId = conversationIdOf(thread);
      chats.push({ url: NO_TAB, thread: { ...thread, threadId, draft, queue: [] }, pageId });
      attachments()?.putBack(files, pageId);
      attachments()?.forget(viewId);
      return '';
    },

    /** Puts beside a page what was set aside with conversations like this. */
    takeSetAside(pageId: string, isMeant: (thread: AskThread) => boolean): void {
      takeTexts(
        pageId,
        chats.filter(({ url, thread }) => url === NO_TAB && isMeant(thread)),
      );
    },
    /** Puts beside a page all that was written in its conversation. Tells whether anything is known of that here. */
    takeTextsOf(pageId: string, threadId: string): boolean {
      const ofConversation = chats.filter(({ thread }) => thread.threadId === threadId);
      takeTexts(pageId, ofConversation);
      return ofConversation.length > 0;
    },

    /** What was not sent. The window may go, and the application end, before the conversations are opened again. */
    unsent: (): WithAttachments<TextBesidePage>[] =>
      chats.flatMap(({ url, thread, pageId }) =>
        allUnsent(pageId, thread).map((unsent) => ({
          ...unsent,
          closed: { url, threadId: thread.threadId },
        })),
      ),

    putBack(
      { viewId, chatKey, spaceId, text, attachments: files = [] }: WithAttachments<TextBesidePage>,
      { url, threadId }: ClosedPage,
    ): void {
      const thread = { ...threads.get(viewId), threadId, chatKey, spaceId, draft: text };
      chats.unshift({ url, thread, pageId: viewId });
      attachments()?.putBack(files, viewId);
    },
  });
}
