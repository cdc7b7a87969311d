// Scripts that look into the page of a web meeting. They only read, but for the button that shows the captions.
import type { MeetingCaption } from '#shared/meetings/note.ts';

/**
 * Whether the person is in the call: there is a button with which to leave it. In a waiting room it is there, but
 * hidden.
 */
export function isInCall(): boolean {
  return [...document.querySelectorAll('button, [role="button"]')].some((button) => {
    const label = (button.getAttribute('aria-label') || button.textContent || '').replace(/\s+/g, ' ').trim();
    return (
      button.getClientRects().length > 0 &&
      /^(?:leave|leave call|hang up|end call|disconnect)(?: |$)/i.test(label)
    );
  });
}

/**
 * Turns captions on when a recording starts, and then once in each new document of its call, which begins without them:
 * who turns them off in between doesn't want them.
 */
export function showCaptions(isStart: boolean): void {
  const page = globalThis as { orvanCaptionsShown?: boolean };
  if (page.orvanCaptionsShown && !isStart) return;
  for (const button of document.querySelectorAll<HTMLElement>('button, [role="button"]')) {
    const label = (button.getAttribute('aria-label') || button.textContent || '').replace(/\s+/g, ' ').trim();
    const isOff = /^(?:turn on|show|enable) captions(?: |$)/i.test(label);
    if (!isOff && !/^(?:turn off|hide|disable) captions(?: |$)/i.test(label)) continue;
    page.orvanCaptionsShown = true;
    if (isOff) button.click();
    return;
  }
}

/** The captions on screen, each with who speaks. */
export function readCaptions(): MeetingCaption[] {
  const ROWS = '.nMcdL.bj4p3b, [jsname="dsyhDe"] > div, [jsname="tgaKEf"], [data-caption-index]';
  const SPEAKER = '.NWpY1d, [jsname="KKa7s"], [data-self-name], [class*="speaker"]';
  const TEXT = '.ygicle.VbkSUe, [jsname="YSxPC"], [data-caption-text]';
  const plain = (element: Element | null) => (element?.textContent ?? '').replace(/\s+/g, ' ').trim();
  const capturedAt = new Date().toISOString();
  const seen = new Map<string, Element>();
  const captions: MeetingCaption[] = [];
  for (const row of document.querySelectorAll(ROWS)) {
    const { visibility, display } = getComputedStyle(row);
    const { width, height } = row.getBoundingClientRect();
    if (visibility === 'hidden' || display === 'none' || !(width > 0 && height > 0)) continue;
    const speaker = plain(row.querySelector(SPEAKER)) || 'Speaker';
    const text = plain(row.querySelector(TEXT) ?? row);
    const isWord = /^(?:captions?|microphone|camera)$/i.test(text);
    const key = `${speaker}\n${text}`;
    // A row may be found again inside of another. Somebody's second "Yes" is a row of its own.
    if (!text || isWord || seen.get(key)?.contains(row)) continue;
    seen.set(key, row);
    captions.push({ speaker, text, capturedAt });
  }
  return captions.slice(-40);
}
