// What the person typed into pages and would miss, by whether the page closes or loads again, and the question before
// a close.
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { Dialogs, PageScript, ShellWindow } from '#shell/types/index.ts';
import { browserPageTitle, type Tab } from '../tab.ts';
import { holdsUnsentText, noteUnsentText } from './unsent-text.in-page.ts';

const ASK_PAGE_LIMIT_MS = 1_000;

export const NOTE_UNSENT_TEXT: PageScript = {
  world: 'isolated',
  frames: 'all',
  source: String(noteUnsentText),
};

/** What ends together with the pages. */
export type Closing = 'tab' | 'tabs' | 'window' | 'application';

const QUESTIONS: Readonly<Record<Closing, { readonly message: string; readonly close: string }>> = {
  tab: { message: 'Close this tab?', close: 'Close tab' },
  tabs: { message: 'Close these tabs?', close: 'Close tabs' },
  window: { message: 'Close this window?', close: 'Close window' },
  application: { message: `Quit ${BRAND_NAME}?`, close: 'Quit' },
};

/** Whether the page holds a text of the person's that they would miss when it closes. */
export async function holdsTypedText(tab: Tab): Promise<boolean> {
  return tab.typedInto && askPage(tab, false);
}

/** Whether the page holds anything of the person's, which it would lose by loading again. Pasting needs no key. */
export function holdsAnythingTyped(tab: Tab): Promise<boolean> {
  return askPage(tab, true);
}

/** A page too busy to answer is taken at its keys. */
async function askPage(tab: Tab, isAnythingMissed: boolean): Promise<boolean> {
  const { view, typedInto, userVisible, discardedPage } = tab;
  if (!userVisible || discardedPage || view.state.crashed) return false;
  const answers = view.frames.map((frame) =>
    frame
      .call(holdsUnsentText, [isAnythingMissed], { timeoutMs: ASK_PAGE_LIMIT_MS })
      .catch((error) => typedInto && error.code === 'timeout'),
  );
  return (await Promise.all(answers)).includes(true);
}

/** Asks once for all tabs that would lose something. False when they are to stay. */
export async function confirmClosing(
  losing: readonly Tab[],
  closing: Closing,
  {
    window = losing[0]?.view.window,
    dialogs,
    detail = (titles) => `What you typed in ${titles} will be lost.`,
  }: {
    readonly window?: ShellWindow | undefined;
    readonly dialogs: Pick<Dialogs, 'message'>;
    readonly detail?: (titles: string) => string;
  },
): Promise<boolean> {
  if (!window || losing.length === 0) return true;
  const { message, close } = QUESTIONS[closing];
  const { button } = await dialogs.message({
    window,
    kind: 'question',
    message,
    detail: detail(losing.map((tab) => `“${browserPageTitle(tab)}”`).join(', ')),
    buttons: [close, 'Keep it open'],
    defaultButton: 1,
    cancelButton: 1,
  });
  if (button === 0) return true;
  // The keyboard was perhaps where they wanted to close it from, such as the strip.
  const shown = losing.find(({ view }) => view.state.visible);
  shown?.view.focus().catch(() => {});
  return false;
}
