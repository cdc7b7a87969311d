import { inOneLine, plainAnswer } from '../../../../page/voice/plain-answer.ts';

/** How long a screen reader may need to notice it. */
const NOTICED_MS = 5_000;

/**
 * Has a screen reader say a new answer, once and as one text. The list of messages can't be the live region: it is filled
 * anew whenever its task comes up, and an answer that was written in front of the person is drawn again when it is done.
 */
export function readOut(line: Element | null, answer: string): void {
  if (!line) return;
  const text = inOneLine(plainAnswer(answer));
  line.textContent = text;
  // Whoever reads through the page finds the answer in its place, and not a second time.
  setTimeout(() => line.textContent === text && line.replaceChildren(), NOTICED_MS);
}
