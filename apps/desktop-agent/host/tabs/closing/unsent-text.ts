// The one rule for what the person typed into pages and would miss, and the question before it is lost.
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

/** Whether the page holds a text of the person's that they would miss. One too busy to say so is taken at its keys. */
export async function holdsTypedText({ view, typedInto, userVisible, discardedPage }: Tab): Promise<boolean> {
  if (!typedInto || !userVisible || discardedPage || view.state.crashed) return false;
  const answers = view.frames.map((frame) =>
    frame
      .call(holdsUnsentText, [], { timeoutMs: ASK_PAGE_LIMIT_MS })
      .catch((error) => error.code === 'timeout'),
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
