import type { ConversationFeature } from '../../../contracts/tasks/conversation/conversation.ts';
import { showCard } from '../../../page/utilities/show-card.ts';

const MARGIN = 12;
/** The space kept free above the field in which the next message is written. */
const COMPOSER_MARGIN = 16;
/** By how many pixels a view may move unnoticed. The engine itself does that when a line in it changes. */
const UNNOTICED = 8;
const GROWING = '.is-live-streaming, .is-progressively-revealing';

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
    offset: (message: Element, scroller: Element) => number,
    alignStart: boolean,
  ) {
    const scroller = taskViewportScroller();
    if (!message?.isConnected || !scroller) return;
    if (taskOwnsBrowserDocument()) {
      conversation.revealMessage(scroller, message, { alignStart, covered: coveredEnds(scroller) });
      return;
    }
    const change = offset(message, scroller);
    if (change !== 0) scroller.scrollTop = Math.max(0, scroller.scrollTop + change);
  }

  function scrollConversationMessageStartIntoView(message: Element | null | undefined): void {
    scrollTo(message, startOffset, true);
  }

  function scrollConversationMessageIntoView(message: Element | null | undefined): void {
    scrollTo(
      message,
      (shown, scroller) => startOfLong(shown, scroller) ?? missingPart(shown, scroller),
      false,
    );
  }

  /** Scrolls to a message and as much of what stands below it as there is room for. */
  function scrollTogetherIntoView(message: Element | null | undefined, below: Element): void {
    scrollTo(
      message,
      (shown, scroller) => Math.min(startOffset(shown, scroller), Math.max(0, missingPart(below, scroller))),
      true,
    );
  }

  return Object.freeze({
    scrollConversationMessageStartIntoView,
    scrollConversationMessageIntoView,

    /**
     * Lets an answer rise while it grows, until its question has reached the top or the user scrolls up. From then on only
     * who scrolls down to its end is taken along.
     */
    raiseGrowingAnswer(answer: Element | null | undefined) {
      const scroller = taskViewportScroller();
      if (!answer || !scroller) return;
      let expected: number | undefined;
      let isRising = true;
      /** The lowest place when this last looked. */
      let end = 0;
      const growth = new ResizeObserver(() => {
        if (!answer.isConnected) return growth.disconnect();
        // What is being selected or pressed must not move away from the pointer.
        if (scroller.matches(':active')) return;
        // Whoever reads further up has not even seen it begin.
        if (expected === undefined && isBelow(answer, scroller)) isRising = false;
        expected ??= scroller.scrollTop;
        const isFollowed = scroller.scrollTop > expected + UNNOTICED && scroller.scrollTop >= end - UNNOTICED;
        if (isRising) isRising = rise(expected);
        else if (!answer.matches(GROWING)) return growth.disconnect();
        else if (isFollowed) scroller.scrollTop = scroller.scrollHeight;
        end = scroller.scrollHeight - scroller.clientHeight;
      });
      growth.observe(answer);

      function rise(from: number): boolean {
        if (!answer || !scroller) return false;
        // A conversation that got shorter has moved by itself.
        const reachable = Math.min(from, scroller.scrollHeight - scroller.clientHeight);
        const isScrolled = scroller.scrollTop < reachable - UNNOTICED;
        const room = startOffset(answer.previousElementSibling ?? answer, scroller);
        if (isScrolled || room <= 0) return false;
        const missing = missingPart(answer, scroller);
        if (missing <= 0) return true;
        scroller.scrollTop += Math.min(room, missing);
        expected = scroller.scrollTop;
        return true;
      }
    },

    /**
     * Where the reader is, who must not be moved by what comes after. Null for who sees the end and no answer that
     * grows.
     */
    placeOfReader(): (() => void) | null {
      const latest = conversation.lastMessageElement();
      const scroller = taskViewportScroller();
      if (!scroller || !latest) return null;
      const { scrollTop } = scroller;
      const isEndSeen = missingPart(latest, scroller) <= 0;
      // What only tells of the work may be taller than the window.
      const isAtEnd = latest.matches('[data-transient]') ? !isBelow(latest, scroller) : isEndSeen;
      if (isAtEnd && !latest.matches('.is-live-streaming')) return null;
      return () => {
        scroller.scrollTop = scrollTop;
        const answer = isEndSeen && conversation.lastMessageElement();
        // Only down: of a long answer whose end is in view, its start is what is missing.
        if (answer) scroller.scrollTop += Math.max(0, missingPart(answer, scroller));
      };
    },

    isFurtherDown(message: Element, reached: () => void): boolean {
      const scroller = taskViewportScroller();
      if (!scroller || !isBelow(message, scroller)) return false;
      const look = () => {
        if (message.isConnected && isBelow(message, scroller)) return;
        scroller.removeEventListener('scroll', look);
        reached();
      };
      scroller.addEventListener('scroll', look, { passive: true });
      return true;
    },

    /** Scrolls to a finished answer. One whose end has been read already is not shown from its start. */
    settleCompletedConversationViewport(
      isFollowUp: boolean,
      alignLatestMessageStart = false,
      isRead = false,
    ) {
      // What waits for an answer is more urgent than what was said before it.
      const approval = document.getElementById('task-inline-approval');
      if (approval?.hasChildNodes()) return showCard(approval, alignLatestMessageStart);
      if (!isFollowUp && !isRead) resetViewportPosition();
      const latest = conversation.lastMessageElement();
      const review = latest?.querySelector('.action-review');
      const form = document.querySelector('#task-inline-jira-setup > form');
      if (review) scrollConversationMessageIntoView(review);
      else if (form && !isRead) scrollTogetherIntoView(latest, form);
      else if (!isFollowUp || isRead) return;
      else if (alignLatestMessageStart) scrollConversationMessageStartIntoView(latest);
      else if (!latest?.matches('.is-progressively-revealing')) scrollConversationMessageIntoView(latest);
    },
  });
}

/**
 * How much of the conversation's ends is covered. Header and composer lie over them, and the card of a
 * recording stands on the composer.
 */
function coveredEnds(scroller: Element) {
  const { top, bottom } = scroller.getBoundingClientRect();
  const header = document.querySelector('.task-header')?.getBoundingClientRect();
  const card = document.getElementById('task-chat-recording');
  const form = (card ?? document.getElementById('command-form'))?.getBoundingClientRect();
  return {
    top: header ? Math.max(0, header.bottom - top) : 0,
    bottom: form ? Math.max(0, bottom - form.top + COMPOSER_MARGIN) : 0,
  };
}

function visibleBand(scroller: Element) {
  const { top, bottom } = scroller.getBoundingClientRect();
  const covered = coveredEnds(scroller);
  return { top: top + covered.top + MARGIN, bottom: bottom - covered.bottom };
}

function startOffset(message: Element, scroller: Element): number {
  return message.getBoundingClientRect().top - visibleBand(scroller).top;
}

function isBelow(message: Element, scroller: Element): boolean {
  return message.getBoundingClientRect().top > visibleBand(scroller).bottom;
}

/** Where a message begins that is longer than the window. It is read from there. */
function startOfLong(message: Element, scroller: Element): number | null {
  const { top, bottom } = visibleBand(scroller);
  return message.getBoundingClientRect().height > bottom - top ? startOffset(message, scroller) : null;
}

function missingPart(message: Element, scroller: Element): number {
  const band = visibleBand(scroller);
  const { top, bottom } = message.getBoundingClientRect();
  if (bottom > band.bottom) return bottom - band.bottom + MARGIN;
  return top < band.top ? top - band.top - MARGIN : 0;
}
