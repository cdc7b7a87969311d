import type { NativeClipboard } from '../app/native-clipboard.ts';
import type { MainIpc } from '../bridge/main-ipc.ts';

const MAXIMUM_TEXT_LENGTH = 1_000_000;
const MAXIMUM_HTML_LENGTH = 5_000_000;

export function answerClipboardMethods(ipc: Pick<MainIpc, 'handle'>, clipboard: NativeClipboard): void {
  ipc.handle('orvan-clipboard:write-text', async (_caller, value, html) => {
    const text = String(value ?? '');
    if (text === '' || text.length > MAXIMUM_TEXT_LENGTH) return { ok: false };
    const isFormatted = typeof html === 'string' && html !== '' && html.length <= MAXIMUM_HTML_LENGTH;
    return isFormatted ? clipboard.writeRichText({ html, text }) : clipboard.writeText(text);
  });
}
