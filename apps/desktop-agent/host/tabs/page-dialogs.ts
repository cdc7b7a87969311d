// What a page says or asks by `alert`, `confirm` and `prompt`.
import { isWebUrl } from '#shared/tabs/addresses.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { Dialogs, PageDialog, PageDialogAnswer } from '#shell/types/index.ts';
import type { Tab } from './tab.ts';
import type { TabListener } from './tab-listeners.ts';

type Said = Omit<PageDialog, 'closed'>;

/**
 * How long whoever has gone on from a question may take to leave its tab. On a busy machine the next one comes late.
 */
const LEAVING_LIMIT_MS = 5_000;

/**
 * Decides about the questions of pages. One that nobody looks at must not put anything over another site, nor stand
 * still until somebody comes: its questions are refused, and what it has to say last is shown with its tab. Where an
 * agent works, the question waits for it, or for the person to come.
 */
export function createPageDialogs(
  dialogs: Pick<Dialogs, 'message'>,
  hasAgent: (tab: Tab) => boolean,
): TabListener {
  /** Shows what a tab has said or asked behind another one. */
  const unseen = new WeakMap<Tab, () => unknown>();
  /** What was typed into a question that was put off. It may be asked once more. */
  const begun = new WeakMap<Tab, { readonly question: string; readonly text: string }>();

  /** Shows a page's question. One that was put off may not have been read: what it says is shown again with its tab. */
  async function ask(tab: Tab, dialog: Said, closed?: AbortSignal): Promise<PageDialogAnswer> {
    const question = JSON.stringify([dialog.url, dialog.message, dialog.defaultText]);
    const last = begun.get(tab);
    const typed = last?.question === question ? last.text : undefined;
    const { isPutOff, ...answer } = await askPerson(tab, dialog, dialogs, typed, closed);
    if (isPutOff && dialog.kind === 'alert') unseen.set(tab, () => ask(tab, dialog));
    if (dialog.kind === 'prompt') {
      const { text = '' } = answer;
      if (isPutOff && text !== dialog.defaultText) begun.set(tab, { question, text });
      else if (last?.question === question) begun.delete(tab);
    }
    const mayWait = isPutOff && dialog.kind !== 'alert' && closed && hasAgent(tab);
    return mayWait ? askLater(tab, dialog, closed) : answer;
  }

  /** Asks once the person comes to the tab. Whoever stays there has only gone on beside the page, which is a no. */
  function askLater(tab: Tab, dialog: Said, closed: AbortSignal): Promise<PageDialogAnswer> {
    return new Promise((answer) => {
      const show = () => answer(ask(tab, dialog, closed));
      unseen.set(tab, show);
      setTimeout(() => {
        if (unseen.get(tab) !== show || !tab.view.state.visible) return;
        unseen.delete(tab);
        answer({ accept: false });
      }, LEAVING_LIMIT_MS).unref();
    });
  }

  return {
    created(tab) {
      const { view } = tab;
      view.on('committed', ({ mainFrame }) => mainFrame && unseen.delete(tab));
      view.answerDialog(({ closed, ...dialog }) => {
        if (view.state.visible) return ask(tab, dialog, closed);
        if (!tab.userVisible) return { accept: false };
        if (dialog.kind === 'alert') unseen.set(tab, () => ask(tab, dialog));
        else if (hasAgent(tab)) return askLater(tab, dialog, closed);
        return { accept: false };
      });
    },
    shown(tab) {
      const show = unseen.get(tab);
      unseen.delete(tab);
      return show?.();
    },
  };
}

/** Shows a page's `alert`, `confirm` or `prompt`, under the name of its site. */
async function askPerson(
  { view, currentUrl }: Tab,
  { kind, message, url, defaultText }: Said,
  dialogs: Pick<Dialogs, 'message'>,
  typed: string | undefined,
  closed: AbortSignal | undefined,
): Promise<PageDialogAnswer & { readonly isPutOff: boolean }> {
  const gone = new AbortController();
  const offs = [view.on('closed', () => gone.abort()), view.on('crashed', () => gone.abort())];
  const site = isWebUrl(currentUrl) ? parseWebUrl(url)?.host : undefined;
  try {
    const hasChoice = kind !== 'alert';
    const {
      button,
      texts,
      isPutOff = false,
    } = await dialogs.message({
      window: view.window,
      page: view,
      signal: closed ? AbortSignal.any([gone.signal, closed]) : gone.signal,
      message: `${site ?? 'This page'} says`,
      detail: message,
      buttons: hasChoice ? ['OK', 'Cancel'] : ['OK'],
      defaultButton: 0,
      cancelButton: hasChoice ? 1 : 0,
      ...(kind === 'prompt' && {
        fields: [{ label: '', value: typed ?? defaultText, isBegun: typed !== undefined }],
      }),
    });
    return { accept: button === 0, isPutOff, ...(texts?.[0] !== undefined && { text: texts[0] }) };
  } finally {
    for (const off of offs) off();
  }
}
