// What the person typed into pages and would miss, by how the page ends, and the question before a close.
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { Dialogs, Frame, ShellWindow } from '#shell/types/index.ts';
import type { AuthorizedIpcRegistrar } from '../../bridge/authorized-ipc.ts';
import { afterStaying, letGoOfButtons } from '../keyboard.ts';
import { isDocumentFilledIn } from '../session/page/left-page.in-page.ts';
import { browserPageTitle, type Tab } from '../tab.ts';
import type { TabLookup } from '../tab-store.ts';
import { type DocumentEnd, holdsUnsentText, type UnsentTextChannel } from './unsent-text.in-page.ts';

const ASK_PAGE_LIMIT_MS = 1_000;
const TYPED_INTO: UnsentTextChannel = 'orvan-browser-page:typed-into';
const LOSES_TEXT: UnsentTextChannel = 'orvan-browser-page:loses-text';

export function followTyping(ipc: AuthorizedIpcRegistrar, tabs: Pick<TabLookup, 'forView'>): void {
  const follow = (channel: UnsentTextChannel, fact: Partial<Tab>) =>
    ipc.on(
      channel,
      ({ view }) => tabs.forView(view) !== undefined,
      ({ view }) => Object.assign(tabs.forView(view) ?? {}, fact),
    );
  follow(TYPED_INTO, { typedInto: true });
  follow(LOSES_TEXT, { losesText: true });
}

/** What ends together with the pages. */
export type Closing = 'tab' | 'tabs' | 'window' | 'application';

const QUESTIONS: Readonly<Record<Closing, { readonly message: string; readonly close: string }>> = {
  tab: { message: 'Close this tab?', close: 'Close tab' },
  tabs: { message: 'Close these tabs?', close: 'Close tabs' },
  window: { message: 'Close this window?', close: 'Close window' },
  application: { message: `Quit ${BRAND_NAME}?`, close: 'Quit' },
};

/** Whether the page holds anything of the person's that they would miss when it ends so. */
export const holdsTypedText = (tab: Tab, end: DocumentEnd): Promise<boolean> =>
  isTrueOfAny(tab, (frame) => frame.call(holdsUnsentText, [end], { timeoutMs: ASK_PAGE_LIMIT_MS }));

/** Whether somebody else who works in the page could spoil what was filled in there: any word, and any choice. */
export const isFilledIn = (tab: Tab): Promise<boolean> =>
  isTrueOfAny(tab, (frame) => frame.call(isDocumentFilledIn, [], { timeoutMs: ASK_PAGE_LIMIT_MS }));

async function isTrueOfAny(tab: Tab, ask: (frame: Frame) => Promise<boolean>): Promise<boolean> {
  const { view, userVisible, discardedPage } = tab;
  if (!userVisible || discardedPage || view.state.crashed) return false;
  const answers = view.frames.map((frame) =>
    ask(frame)
      // Too busy to answer.
      .catch((error) => tab.typedInto && error.code === 'timeout'),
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
    detail = (titles) => `What you typed in ${titles} may be lost.`,
  }: {
    readonly window?: ShellWindow | undefined;
    readonly dialogs: Pick<Dialogs, 'message'>;
    readonly detail?: (titles: string) => string;
  },
): Promise<boolean> {
  if (!window || losing.length === 0) return true;
  const { message, close } = QUESTIONS[closing];
  const shown = losing.find(({ view }) => view.state.visible && view.window === window);
  if (shown) letGoOfButtons(shown.view);
  const { button } = await dialogs.message({
    window,
    kind: 'question',
    message,
    detail: detail(losing.map((tab) => `“${browserPageTitle(tab)}”`).join(', ')),
    buttons: [close, 'Keep it open'],
    defaultButton: 1,
    cancelButton: 1,
    ...(shown && { goesOnIn: afterStaying(shown.view) }),
  });
  return button === 0;
}
