// The panel's view in the host. It is a page of our own over the website, which can neither draw over it nor change it.
import { errorMessage } from '#shared/coded-error.ts';
import {
  WRITING_PANEL_NOTICES,
  WRITING_PANEL_PAGE,
  WRITING_PANEL_REQUESTS,
  type WritingPanelNotices,
} from '#shared/writing/panel.ts';
import type { Bounds, PageScript, PageView, Sender, ShellWindow, Views } from '#shell/types/index.ts';
import { hostLog } from '../../app/host-log.ts';
import { ownsIpcSender } from '../../bridge/sender-checks.ts';
import type { Tabs } from '../../tabs/contract.ts';
import { UI_PARTITION, untilKeyboardLeaves } from '../../windows/contract.ts';
import { offerPanelApi } from './panel-api.in-page.ts';
import type { WritingPanelHost } from './session.ts';

const PANEL_API: PageScript = {
  world: 'page',
  frames: 'main',
  channels: [...Object.values(WRITING_PANEL_REQUESTS), ...Object.values(WRITING_PANEL_NOTICES)],
  source: `(connection) => (${offerPanelApi})(connection, ${JSON.stringify(WRITING_PANEL_REQUESTS)}, ${JSON.stringify(WRITING_PANEL_NOTICES)})`,
};

export function createWritingPanelHost(parts: {
  readonly views: Pick<Views, 'create'>;
  readonly frontendUrl: () => string;
  readonly currentWindow: () => ShellWindow | undefined;
  readonly selectedIn: Tabs['selectedIn'];
  /** Before it loads its page. */
  readonly created: (view: PageView) => void;
}): WritingPanelHost {
  const { currentWindow, selectedIn } = parts;
  /**
   * The panel's view in each window. One cannot change windows alive, so each window gets its own at first
   * use.
   */
  const byWindow = new WeakMap<ShellWindow, Promise<PageView>>();
  const panels = new WeakSet<PageView>();
  /** Where the panel is to be now. */
  let place: { readonly window: ShellWindow; readonly bounds: Bounds } | undefined;
  let view: PageView | undefined;
  /** Who gets the keyboard from the panel, unless that is opened anew. */
  let receiver: PageView | undefined;
  /** Settles when the panel's page is the right window's. What that is told waits until then. */
  let chosen: Promise<unknown> = Promise.resolve();
  const loads = new WeakMap<PageView, Promise<void>>();

  async function create(window: ShellWindow): Promise<PageView> {
    const made = await parts.views.create({
      window,
      partition: UI_PARTITION,
      scripts: [PANEL_API],
      background: 'transparent',
      developerTools: false,
    });
    panels.add(made);
    made.on('closed', () => byWindow.delete(window));
    made.on('crashed', () => void made.close());
    const address = new URL(WRITING_PANEL_PAGE, parts.frontendUrl()).href;
    made.guardNavigation(({ url }) => (url === address ? 'allow' : 'block'));
    parts.created(made);
    // The page asks for the panel's state as soon as it runs, so the view must be known by then.
    const load = made.load(address).then(
      () => {},
      (error) => {
        report(error);
        void made.close();
      },
    );
    loads.set(made, load);
    return made;
  }

  function viewIn(window: ShellWindow): Promise<PageView> {
    const made = byWindow.get(window) ?? create(window);
    byWindow.set(window, made);
    made.catch(() => byWindow.delete(window));
    return made;
  }

  /** Makes the view of this window the panel, unless it is wanted in another one by now. */
  async function choose(window: ShellWindow): Promise<PageView> {
    const made = await viewIn(window);
    if (view !== made && (!place || place.window === window)) {
      view?.setVisible(false).catch(() => {});
      view = made;
    }
    return made;
  }

  async function show(window: ShellWindow): Promise<void> {
    const choice = choose(window);
    chosen = choice.catch(() => {});
    const made = await choice;
    if (place?.window !== window) return;
    const appears = !made.state.visible;
    // Asked for together: the view carries them out in order.
    await Promise.all([
      made.setBounds(normalized(place.bounds)),
      appears && made.raise(),
      appears && made.setVisible(true),
    ]);
  }

  /**
   * Gives the keyboard to a page that a text is still going into, once that is over: before, the page may be too busy to
   * hear keys, or send them past its editor. Until then the panel keeps them.
   */
  async function giveAfter(work: Promise<unknown>, panel: PageView, to: PageView): Promise<void> {
    const { window } = panel;
    receiver = to;
    const given = Promise.withResolvers<void>();
    const kept = panel.receiveTyping(undefined, given.promise);
    // Nothing is drawn there any more, and it must not be in the way of a click.
    panel.setBounds({ ...panel.state.bounds, width: 1, height: 1 }).catch(() => {});
    await untilKeyboardLeaves(panel, work);
    if (receiver === to) await (goneTo(window) ?? to).receiveTyping().catch(report);
    given.resolve();
    await kept;
  }

  /** What has the keyboard now, if the person has gone there from the panel. */
  const goneTo = (window: ShellWindow) =>
    [window.page, selectedIn(window)?.view].find((one) => one?.state.focused);

  async function hide(panel: PageView, handOver: Promise<unknown>): Promise<void> {
    await untilKeyboardLeaves(panel, handOver);
    if (!place || panel !== view) await panel.setVisible(false);
  }

  function pageBounds(page: PageView): Bounds | undefined {
    const window = currentWindow();
    if (!window || page.state.closed || page.window !== window) return undefined;
    if (page === window.page) {
      const { width, height } = window.state.contentBounds;
      return { x: 0, y: 0, width, height };
    }
    return selectedIn(window)?.view === page ? page.state.bounds : undefined;
  }

  return Object.freeze({
    isPanelSender: (sender: Pick<Sender, 'view' | 'frame'>) => ownsIpcSender(view, sender as Sender),
    isPanel: (one: PageView) => panels.has(one),
    panelViewId: () => (view && !view.state.closed ? view.id : undefined),
    pageBounds,
    activePage() {
      const tab = selectedIn(currentWindow());
      return tab && !tab.internalDocument && tab.view.state.visible ? tab.view : undefined;
    },
    prepare() {
      const window = currentWindow();
      if (window) choose(window).catch(report);
    },
    showPanel(bounds) {
      const window = currentWindow();
      if (!window || window.state.closed) return;
      place = { window, bounds };
      show(window).catch(report);
    },
    hidePanel(keyboardTo, work) {
      place = undefined;
      if (!view || view.state.closed) return;
      // Keys would go on to a panel that nobody sees.
      const isAwaited = keyboardTo && work && view.state.focused;
      const receives = keyboardTo && (goneTo(view.window) ?? keyboardTo);
      const handOver = isAwaited
        ? giveAfter(work, view, keyboardTo)
        : (receives?.receiveTyping() ?? (view.state.focused && view.window.page.focus()));
      hide(view, Promise.resolve(handOver)).catch(() => {});
    },
    async focusPanel(drawn) {
      receiver = undefined;
      await chosen;
      const made = view;
      // A page that is only loading would lose what is typed.
      await (made && loads.get(made));
      if (made && !made.state.closed && place?.window === made.window)
        await made.receiveTyping(undefined, drawn).catch(report);
    },
    returnKeyboard(to) {
      // Whoever closes the panel and types on in this moment has yet to find all of it there, in order.
      if (view?.state.focused && !to.state.closed) to.receiveTyping().catch(() => {});
    },
    tell<Name extends keyof WritingPanelNotices>(name: Name, notice?: WritingPanelNotices[Name]) {
      void chosen.then(() => {
        if (view && !view.state.closed) view.send(WRITING_PANEL_NOTICES[name], notice);
      });
    },
  } satisfies WritingPanelHost);
}

function report(error: unknown): void {
  hostLog.warn(`AI Write could not show its panel: ${errorMessage(error)}`);
}

function normalized({ x, y, width, height }: Bounds): Bounds {
  return { x: Math.max(0, x), y: Math.max(0, y), width: Math.max(1, width), height: Math.max(1, height) };
}
