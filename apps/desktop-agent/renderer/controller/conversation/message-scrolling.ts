import type { ConversationFeature } from '../../contracts/features/conversation.ts';

const MARGIN = 12;
/** Kept free above the field in which the next message is written. */
const COMPOSER_MARGIN = 16;

export interface MessageScrollingSources {
  readonly conversation: Pick<ConversationFeature, 'revealMessage' | 'lastMessageElement'>;
  readonly taskViewportScroller: () => Element | null;
  readonly resetViewportPosition: () => void;
  /** The task then stands beside its page, and scrolls by itself. */
  readonly taskOwnsBrowserDocument: () => boolean;
}

/** Keeps the part of the conversation that is new in view, without ever animating. */
export function createMessageScrolling({
  conversation,
  taskViewportScroller,
  resetViewportPosition,
  taskOwnsBrowserDocument,
}: MessageScrollingSources) {
  function scrollTo(
    message: Element | null | undefined,
    offset: (scroller: Element) => number,
    alignStart: boolean,
  ) {
    const scroller = taskViewportScroller();
    if (!message?.isConnected || !scroller) return;
    if (taskOwnsBrowserDocument()) {
      conversation.revealMessage(scroller, message, { alignStart });
      return;
    }
    const change = offset(scroller);
    if (change !== 0) scroller.scrollTop = Math.max(0, scroller.scrollTop + change);
  }

  function scrollConversationMessageStartIntoView(message: Element | null | undefined): void {
    scrollTo(message, (scroller) => (message ? top(message) - top(scroller) - MARGIN : 0), true);
  }

  function scrollConversationMessageIntoView(message: Element | null | undefined): void {
    scrollTo(message, (scroller) => (message ? missingPart(message, scroller) : 0), false);
  }

  return Object.freeze({
    scrollConversationMessageStartIntoView,
    scrollConversationMessageIntoView,
    settleCompletedConversationViewport(isFollowUp: boolean, alignLatestMessageStart = false) {
      if (!isFollowUp) return resetViewportPosition();
      const latest = conversation.lastMessageElement();
      if (alignLatestMessageStart) scrollConversationMessageStartIntoView(latest);
      else scrollConversationMessageIntoView(latest);
    },
  });
}

function missingPart(message: Element, scroller: Element): number {
  const form = document.getElementById('command-form');
  const bandTop = top(scroller) + MARGIN;
  const formTop = form ? top(form) - COMPOSER_MARGIN : Number.POSITIVE_INFINITY;
  const bandBottom = Math.min(scroller.getBoundingClientRect().bottom, formTop);
  const { top: messageTop, bottom: messageBottom } = message.getBoundingClientRect();
  if (messageBottom > bandBottom) return messageBottom - bandBottom + MARGIN;
  return messageTop < bandTop ? messageTop - bandTop - MARGIN : 0;
}

function top(element: Element): number {
  return element.getBoundingClientRect().top;
}
