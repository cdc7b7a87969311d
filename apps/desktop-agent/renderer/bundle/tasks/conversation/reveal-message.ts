import type { RevealOptions } from '../../../contracts/tasks/conversation/conversation.ts';

const EDGE = 12;

/**
 * Scrolls a message into sight where the conversation stands beside its page. An answer brings its question
 * along as long as enough of the answer still shows.
 */
export function revealMessage(
  container: Element | null,
  message: Element | null | undefined,
  { alignStart = false, covered = { top: 0, bottom: 0 } }: RevealOptions = {},
): void {
  if (!container || !message?.isConnected) return;
  const height = container.clientHeight - covered.top - covered.bottom - 2 * EDGE;
  const top = container.getBoundingClientRect().top + container.clientTop + covered.top + EDGE;
  const { bottom } = message.getBoundingClientRect();
  const start = startOfBlock(message, height);

  const isAbove = start < top;
  const isTooTall = bottom - start > height;
  const below = Math.max(0, bottom - (top + height));
  const change = alignStart || isTooTall || isAbove ? start - top : below;
  if (change) container.scrollTop = Math.max(0, container.scrollTop + change);
}

function startOfBlock(message: Element, height: number): number {
  const answer = message.getBoundingClientRect();
  const question = message.previousElementSibling;
  if (!message.classList.contains('assistant') || !question?.classList.contains('user')) return answer.top;
  const { top } = question.getBoundingClientRect();
  const fitsWithQuestion = answer.bottom - top <= height;
  const showsItsStart = answer.height > height && answer.top - top < height;
  return fitsWithQuestion || showsItsStart ? top : answer.top;
}
