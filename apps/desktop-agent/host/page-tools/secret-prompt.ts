// A small window in which the person types one secret.
import type { ShellWindow, WindowOptions, Windows } from '#shell/types/index.ts';
import { awaitSecret } from './secret-prompt.in-page.ts';
import { TOOL_PAGE, writeToolPage } from './tool-pages.ts';

/** With the colours of the window's title bar. */
export interface SecretQuestion extends Pick<WindowOptions, 'background' | 'darkBackground'> {
  readonly title: string;
  readonly heading: string;
  readonly text: string;
  readonly label: string;
  /** On the button that sends it. */
  readonly action: string;
  readonly maxLength: number;
}

const SIZE = Object.freeze({ width: 460, height: 300 });

const STYLE = `
body { background: var(--surface-raised); }
form { display: grid; gap: var(--space-2); padding: var(--space-4); }
h1 { margin: 0; font-size: var(--text-title); font-weight: var(--weight-strong); }
p { margin: 0; overflow: auto; overflow-wrap: anywhere; color: var(--text-muted); }
[role=alert] { min-height: 1lh; color: var(--danger); }
footer { display: flex; justify-content: end; gap: var(--space-2); }`;

const BODY = `<form><h1></h1><p></p><label for="secret"></label>
<input id="secret" class="ui-field" type="password" autocomplete="off" required><p role="alert"></p>
<footer><button type="reset" class="ui-button ui-button--secondary">Cancel</button>
<button class="ui-button ui-button--primary"></button></footer></form>`;

/**
 * Undefined when the person cancels, or the question is withdrawn. `check` may say what is wrong with an answer, and the
 * person is asked again.
 */
export async function askForSecret(
  windows: Pick<Windows, 'open'>,
  question: SecretQuestion,
  parent: ShellWindow,
  signal: AbortSignal,
  check: (secret: string) => Promise<string | undefined> = async () => undefined,
): Promise<string | undefined> {
  const { title, background, darkBackground, ...shown } = question;
  const { x, y, width, height } = parent.state.bounds;
  const window = await windows.open({
    title,
    parent,
    bounds: {
      x: Math.round(x + (width - SIZE.width) / 2),
      y: Math.round(y + (height - SIZE.height) / 3),
      ...SIZE,
    },
    resizable: false,
    ...(background && { background }),
    ...(darkBackground && { darkBackground }),
    page: TOOL_PAGE,
  });
  const close = () => window.destroy().catch(() => {});
  signal.addEventListener('abort', close);
  try {
    signal.throwIfAborted();
    await writeToolPage(window.page, { title, style: STYLE, body: BODY, script: fillIn, data: shown });
    const height = await window.page.call(() => document.body.scrollHeight, []);
    await window.setContentSize({ width: SIZE.width, height });
    await window.show({ focus: true });
    for (let complaint = ''; ; ) {
      const secret = await window.page.call(awaitSecret, [complaint]);
      const wrong = secret === undefined ? undefined : await check(secret);
      if (wrong === undefined) return secret;
      complaint = wrong;
    }
  } catch {
    return undefined;
  } finally {
    signal.removeEventListener('abort', close);
    await close();
  }
}

/** Runs in the page. */
function fillIn(_host: unknown, question: Omit<SecretQuestion, 'title'>): void {
  const { heading, text, label, action, maxLength } = question;
  const texts = {
    h1: heading,
    p: text,
    label,
    'footer button:last-child': action,
  };
  for (const [place, words] of Object.entries(texts)) document.querySelector(place)?.append(words);
  (document.getElementById('secret') as HTMLInputElement).maxLength = maxLength;
}
