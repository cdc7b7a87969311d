// The window in which the person types the PIN of a Bluetooth device.
import type { ShellWindow, Windows } from '#shell/types/index.ts';
import { TOOL_PAGE, writeToolPage } from '../page-tools/contract.ts';
import { awaitPin } from './pin-window.in-page.ts';

/** Undefined when the person cancels, or the question is withdrawn. */
export type AskPin = (
  description: string,
  parent: ShellWindow,
  signal: AbortSignal,
) => Promise<string | undefined>;

const TITLE = 'Bluetooth pairing';
const SIZE = Object.freeze({ width: 460, height: 300 });

const STYLE = `
body { background: var(--surface-raised); }
form { display: flex; flex-direction: column; gap: var(--space-2); height: 100vh; padding: var(--space-4); }
h1 { margin: 0; font-size: var(--text-title); font-weight: var(--weight-strong); }
p { margin: 0; overflow: auto; overflow-wrap: anywhere; color: var(--text-muted); }
footer { display: flex; justify-content: end; gap: var(--space-2); margin-top: auto; }`;

const BODY = `<form><h1>Enter Bluetooth PIN</h1><p></p><label for="pin">Device PIN</label>
<input id="pin" class="ui-field" type="password" maxlength="16" autocomplete="off" required>
<footer><button type="reset" class="ui-button ui-button--secondary">Cancel</button>
<button class="ui-button ui-button--primary">Pair</button></footer></form>`;

export function createPinPrompt(windows: Pick<Windows, 'open'>): AskPin {
  return async (description, parent, signal) => {
    const { x, y, width, height } = parent.state.bounds;
    const window = await windows.open({
      title: TITLE,
      parent,
      bounds: {
        x: Math.round(x + (width - SIZE.width) / 2),
        y: Math.round(y + (height - SIZE.height) / 3),
        ...SIZE,
      },
      resizable: false,
      page: TOOL_PAGE,
    });
    const close = () => window.destroy().catch(() => {});
    signal.addEventListener('abort', close);
    try {
      signal.throwIfAborted();
      await writeToolPage(window.page, {
        title: TITLE,
        style: STYLE,
        body: BODY,
        script: (_host, text) => document.querySelector('p')?.append(text),
        data: description,
      });
      const [pin] = await Promise.all([window.page.call(awaitPin, []), window.show({ focus: true })]);
      return pin;
    } catch {
      return undefined;
    } finally {
      signal.removeEventListener('abort', close);
      await close();
    }
  };
}
