import { membersOf } from '#shared/checks.ts';

/** Puts a text on the clipboard, by the host where it can. Fails when nobody could. */
export async function copyText(text: string): Promise<void> {
  const answer = await window.orvanBrowser?.writeClipboardText?.(text).catch(() => null);
  if (membersOf(answer).ok !== true) await navigator.clipboard.writeText(text);
}
