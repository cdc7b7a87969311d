import type { PageView, ShellWindow, Views } from '#shell/types/index.ts';
import { TOOL_PAGE, type ToolPage, writeToolPage } from '../tool-pages.ts';

export interface OverlayParts {
  readonly views: Pick<Views, 'create'>;
  readonly watchKeys: (view: PageView) => void;
}

/** The views of one kind of overlay. A view cannot change windows alive, so each window gets its own at first use. */
export interface OverlayViews {
  /** Hidden when it is new. */
  in(window: ShellWindow): Promise<PageView>;
  has(view: PageView): boolean;
}

export function createOverlayViews<Data>(parts: OverlayParts, page: ToolPage<Data>): OverlayViews {
  const byWindow = new WeakMap<ShellWindow, Promise<PageView>>();
  const own = new WeakSet<PageView>();

  async function create(window: ShellWindow): Promise<PageView> {
    const view = await parts.views.create({ ...TOOL_PAGE, window, background: 'transparent' });
    own.add(view);
    view.on('closed', () => byWindow.delete(window));
    view.on('crashed', () => void view.close());
    await writeToolPage(view, page);
    parts.watchKeys(view);
    return view;
  }

  return Object.freeze({
    in(window) {
      const view = byWindow.get(window) ?? create(window);
      byWindow.set(window, view);
      view.catch(() => byWindow.delete(window));
      return view;
    },
    has: (view) => own.has(view),
  } satisfies OverlayViews);
}
