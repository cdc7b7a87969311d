import { membersOf } from '#shared/checks.ts';

/**
 * Puts a text on the clipboard, by the host where it can. Fails when nobody could. With `html`, a mail or a
 * document that it is pasted into takes that.
 */
export async function copyText(text: string, html?: string): Promise<void> {
  const answer = await window.orvanBrowser?.writeClipboardText?.(text, html).catch(() => null);
  if (membersOf(answer).ok !== true) await navigator.clipboard.writeText(text);
}
