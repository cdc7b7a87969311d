import type { NativeClipboard } from '../app/native-clipboard.ts';
import type { MainIpc } from '../bridge/main-ipc.ts';

const MAXIMUM_TEXT_LENGTH = 1_000_000;

export function answerClipboardMethods(ipc: Pick<MainIpc, 'handle'>, clipboard: NativeClipboard): void {
  ipc.handle('orvan-clipboard:write-text', async (_caller, value) => {
    const text = String(value ?? '');
    if (text === '' || text.length > MAXIMUM_TEXT_LENGTH) return { ok: false };
    return clipboard.writeText(text);
  });
}
