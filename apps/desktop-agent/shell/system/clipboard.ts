import { createSequence } from '#shared/sequence.ts';
import type { FramePage, Internals } from '../internals.ts';
import type { Clipboard, ClipboardContent } from '../types/index.ts';
import { usesX11 } from '../x11/client.ts';
import { readClipboardFormats } from '../x11/clipboard-formats.ts';
import { type ClipboardForms, readForms, writeForms } from './clipboard.in-page.ts';

/**
 * What the clipboard can hold, with the type of each. The engine reaches the system's clipboard, and lets the
 * window's own document do it without asking anyone.
 */
const FORMATS = { text: 'text/plain', html: 'text/html', png: 'image/png' } as const;

export function createClipboard({ framePages, options }: Internals): Clipboard {
  const inTurn = createSequence();

  async function read(): Promise<ClipboardContent> {
    const { png, ...texts } = await withKeyboard((page) => page.call(readForms));
    return png === undefined ? texts : { ...texts, png: Uint8Array.from(Buffer.from(png, 'base64')) };
  }

  async function write({ png, ...texts }: ClipboardContent): Promise<void> {
    const forms: ClipboardForms = png ? { ...texts, png: Buffer.from(png).toString('base64') } : texts;
    await withKeyboard((page) => page.call(writeForms, forms));
  }

  /**
   * Does something in a document that has the keyboard: only that may use the clipboard, and ours has lent it to a
   * view.
   */
  function withKeyboard<Result>(work: (page: FramePage) => Promise<Result>): Promise<Result> {
    return inTurn(async () => {
      const page = framePages.any();
      const pretend = (enabled: boolean) =>
        page.session.send('Emulation.setFocusEmulationEnabled', { enabled });
      await pretend(true);
      return work(page).finally(() => pretend(false));
    });
  }

  async function formats(): Promise<readonly string[]> {
    if (!options.headless && usesX11()) return readClipboardFormats();
    const content = await read();
    return (['text', 'html', 'png'] as const)
      .filter((form) => content[form]?.length)
      .map((form) => FORMATS[form]);
  }

  return Object.freeze({
    read,
    formats,
    readText: async () => (await read()).text ?? '',
    write,
    clear: () => write({ text: '' }),
  });
}
