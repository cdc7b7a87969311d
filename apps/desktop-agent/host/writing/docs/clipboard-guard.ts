import type { Clipboard, ClipboardContent } from '#shell/types/index.ts';

/** What can be put back just as it was. */
const RESTORABLE = ['text/plain', 'text/html', 'image/png'];

export type Snapshot =
  | { readonly ok: false }
  /** `lossy`: private formats of some program were there and will not come back. */
  | { readonly ok: true; readonly lossy: boolean; readonly saved: ClipboardContent };

export type ClipboardGuard = ReturnType<typeof createClipboardGuard>;

/**
 * Borrows the person's clipboard and gives it back. What couldn't be given back, such as a copied file, is not
 * borrowed. Nothing of it is kept longer than the loan.
 */
export function createClipboardGuard(clipboard: Pick<Clipboard, 'read' | 'formats' | 'write' | 'clear'>) {
  const textNow = async () => lineEndings((await clipboard.read()).text);

  async function snapshot(): Promise<Snapshot> {
    try {
      const names = (await clipboard.formats()).map((name) => name.toLowerCase());
      const others = names.filter((name) => !RESTORABLE.includes(name));
      const hasText = names.includes('text/plain') || names.includes('text/html');
      if (others.some((name) => /file|uri|url/.test(name)) || (others.length > 0 && !hasText))
        return { ok: false };
      return { ok: true, lossy: others.length > 0, saved: await clipboard.read() };
    } catch {
      return { ok: false };
    }
  }

  async function holds(text: string): Promise<boolean> {
    return (await textNow()) === lineEndings(text);
  }

  /**
   * Puts back what was in the clipboard. `ours` is what was put there meanwhile. Anything else is the
   * person's newer copy, and stays.
   */
  async function restore(saved: ClipboardContent, ours: string): Promise<boolean> {
    try {
      if (!(await holds(ours))) return true;
      const parts = Object.entries(saved).filter(([, part]) => part.length > 0);
      if (parts.length === 0) await clipboard.clear();
      else await clipboard.write(Object.fromEntries(parts));
      const now = await clipboard.read();
      const hasPicture = (content: ClipboardContent) => Boolean(content.png?.length);
      return lineEndings(now.text) === lineEndings(saved.text) && hasPicture(now) === hasPicture(saved);
    } catch {
      return false;
    }
  }

  return Object.freeze({
    snapshot,
    read: clipboard.read,
    put: (text: string, html = '') => clipboard.write(html ? { text, html } : { text }),
    holds,
    restore,
  });
}

export function lineEndings(text = ''): string {
  return text.replace(/\r\n?/g, '\n');
}
