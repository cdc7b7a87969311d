import type { Done } from '#shared/contracts/area-contract.ts';
import type { Clipboard, ClipboardContent } from '#shell/types/index.ts';

const SECRET_LIFETIME_MS = 30_000;

/** Writes to the system's clipboard. Never fails; `ok` only when the text could be read back. */
export interface NativeClipboard {
  writeText(text: string): Promise<Done>;
  writeRichText(content: { readonly html: string; readonly text: string }): Promise<Done>;
  /** Takes the text off again after half a minute, unless something else has been copied since. */
  copySecret(text: string): Promise<Done>;
}

export function createNativeClipboard(
  clipboard: Pick<Clipboard, 'write' | 'readText' | 'clear'>,
  schedule: (task: () => Promise<void>, delayMs: number) => void = (task, ms) => setTimeout(task, ms).unref(),
): NativeClipboard {
  async function write(content: ClipboardContent, written?: () => void): Promise<Done> {
    try {
      await clipboard.write(content);
      written?.();
      // The system may let another program keep the clipboard.
      return { ok: (await clipboard.readText()) === content.text };
    } catch {
      return { ok: false };
    }
  }

  async function clearIfStill(text: string): Promise<void> {
    if ((await clipboard.readText()) === text) await clipboard.clear();
  }

  return Object.freeze({
    writeText: (text) => write({ text }),
    writeRichText: ({ html, text }) => write({ html, text }),
    copySecret: (text) =>
      write({ text }, () => schedule(() => clearIfStill(text).catch(() => {}), SECRET_LIFETIME_MS)),
  } satisfies NativeClipboard);
}
