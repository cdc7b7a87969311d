import type { FloatingAskRequest } from '#shared/ask/contract.ts';
import { FLOATING_FRAME, FLOATING_PAGE } from '#shared/ask/floating-placement.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { PageView, ShellWindow, WindowOpenAnswer, WindowOpenRequest } from '#shell/types/index.ts';

const DENY = { action: 'deny' } as const;

export interface FloatingAskParts {
  /** Opens a web address as a tab of the window. */
  readonly openLink: (window: ShellWindow, url: string) => void;
  readonly watchKeys: (view: PageView) => void;
}

/**
 * The page that holds the Ask panel over a website: one for each window, opened by the window's own page, which moves
 * its panel into it. It has no host methods, and never shows another address.
 */
export function createAskFloatingWindows({ openLink, watchKeys }: FloatingAskParts) {
  const views = new WeakMap<ShellWindow, PageView>();

  function viewOf(window: ShellWindow): PageView | undefined {
    const view = views.get(window);
    return view && !view.state.closed ? view : undefined;
  }

  /** Nothing for any other window that the page wants. */
  function popupOptions(
    window: ShellWindow,
    { url, frameName }: WindowOpenRequest,
  ): WindowOpenAnswer | undefined {
    if (frameName !== FLOATING_FRAME || url !== URL.parse(FLOATING_PAGE, window.page.state.url)?.href)
      return undefined;
    if (viewOf(window)) return DENY;
    return {
      action: 'adopt',
      options: { window, partition: window.page.partition, background: 'transparent', visible: false },
      created: (view) => register(window, view, url),
    };
  }

  function register(window: ShellWindow, view: PageView, address: string): void {
    const close = () => void view.close();
    function openIfWeb(url: string): void {
      const link = parseWebUrl(url);
      if (link) openLink(window, link.href);
    }

    views.set(window, view);
    watchKeys(view);
    view.answerWindowOpen(({ url }) => {
      openIfWeb(url);
      return DENY;
    });
    view.guardNavigation(({ url }) => {
      if (url === address) return 'allow';
      openIfWeb(url);
      return 'block';
    });
    view.on('close-requested', close);
    view.on('crashed', close);
    // The panel ends with the document whose scripts run it, and not with a mere change of its address.
    view.on(
      'closed',
      window.page.on('committed', ({ mainFrame }) => mainFrame && close()),
    );
  }

  async function update(
    window: ShellWindow,
    { visible, bounds, focus }: FloatingAskRequest,
  ): Promise<boolean> {
    const view = viewOf(window);
    if (!view) return false;
    if (visible !== true) return view.setVisible(false).then(() => true);
    if (!bounds || ![bounds.x, bounds.y, bounds.width, bounds.height].every(Number.isFinite)) return false;

    const room = window.state.contentBounds;
    const within = (wanted: number, least: number, most: number) =>
      Math.min(Math.max(Math.round(wanted), least), most);
    const [width, height] = [within(bounds.width, 1, room.width), within(bounds.height, 1, room.height)];
    const [x, y] = [within(bounds.x, 0, room.width - width), within(bounds.y, 0, room.height - height)];
    const appears = !view.state.visible;
    // Asked for together: the view carries them out in order, and a later request must not get between them.
    await Promise.all([
      view.setBounds({ x, y, width, height }),
      appears && view.raise(),
      appears && view.setVisible(true),
      focus === true && view.focus(),
    ]);
    return true;
  }

  return Object.freeze({ popupOptions, update });
}
