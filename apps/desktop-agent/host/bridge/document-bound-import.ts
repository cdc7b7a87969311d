import type { PageView, Sender, ShellWindow } from '#shell/types/index.ts';

type Refusal =
  { readonly ok: false; readonly error: string } | { readonly ok: false; readonly canceled: true };

/**
 * Answers a host method whose dialogs belong to the document that asked. `run` gets a test that fails once that
 * document is gone: what the person chose for it must not reach the next one.
 */
export function createDocumentBoundImport<Args extends unknown[], Result>(
  isAvailable: () => boolean,
  run: (ownsPage: () => boolean, window: ShellWindow, ...args: Args) => Promise<Result>,
) {
  return async function importForDocument(
    { view, frame }: Pick<Sender, 'view' | 'frame'>,
    ...args: Args
  ): Promise<Result | Refusal> {
    if (!isAvailable()) return { ok: false, error: 'Import is unavailable on this device.' };
    const isShown = () => !view.state.closed && view.mainFrame === frame;
    if (!isShown()) return { ok: false, canceled: true };
    const document = followDocument(view);
    try {
      return await run(() => isShown() && !document.isReplaced, view.window, ...args);
    } finally {
      document.stop();
    }
  };
}

/** Watches whether a page's document is replaced. A navigation counts from its start, a reload too. */
function followDocument(view: PageView) {
  const followed = {
    isReplaced: false,
    stop: view.on('navigation-started', ({ mainFrame, inPage }) => {
      if (mainFrame && !inPage) followed.isReplaced = true;
    }),
  };
  return followed;
}
