// One drag of a tab outside its strip. Nothing moves before the release: a page loads again in another window, so a
// tab that comes back must not have left, and a new window takes the focus, which ends the system's drag.
import { pause } from '#common/schedule.ts';
import type { Edges, TearOffAction } from '#shared/windows/tear-off.ts';
import type { Point, Screens, ShellWindow } from '#shell/types/index.ts';
import type { HostEvents } from '../../bridge/host-events.ts';
import { browserPageDestination, browserPageTitle, type Tab } from '../../tabs/contract.ts';
import type { WorkspaceWindows } from '../workspace-windows.ts';
import type { DraggedOutWindows } from './dragged-out-windows.ts';
import { type DropTarget, edgesOf, isNearStrip, stripScreenRect, targetAt } from './geometry.ts';
import { readStripRect } from './strip-rect.in-page.ts';
import type { TabMoves } from './tab-moves.ts';

const FOLLOW_INTERVAL_MS = 16;

export interface TearOffStart {
  readonly tab: Tab;
  readonly source: ShellWindow;
  /** On the screen. */
  readonly stripRect: Edges;
  /** Where the pointer holds the new window's page. */
  readonly grab: Point;
}

interface Drag extends TearOffStart {
  readonly targets: Promise<readonly DropTarget[]>;
  sourceLeft: boolean;
  hover?: { readonly window: ShellWindow; readonly x: number } | undefined;
  following?: Promise<void>;
  outcome?: Promise<TearOffAction>;
}

export interface TabTearOff {
  /** The window that a tab is being dragged out of. */
  readonly source: ShellWindow | undefined;
  /** False while another drag is on. */
  begin(start: TearOffStart): boolean;
  /**
   * The source and the window under the pointer both report a release, and get the same answer. With "stay" the tab
   * keeps its window, and "none" says that nobody let go of it: the drag was ended by Escape.
   */
  end(release?: Point | 'stay'): Promise<TearOffAction>;
}

export function createTabTearOffController(parts: {
  readonly workspace: WorkspaceWindows;
  readonly draggedOut: DraggedOutWindows;
  readonly moves: TabMoves;
  readonly screens: Pick<Screens, 'pointer'>;
  readonly events: Pick<HostEvents, 'pushToPage'>;
  readonly warn: (failure: unknown) => void;
}): TabTearOff {
  const { workspace, draggedOut, moves, screens, events } = parts;
  let current: Drag | undefined;

  function begin(start: TearOffStart): boolean {
    if (current) return false;
    const drag: Drag = { ...start, targets: tabDropTargets(start), sourceLeft: false };
    current = drag;
    drag.following = follow(drag).catch(parts.warn);
    return true;
  }

  /**
   * The windows that could take the tab, from front to back: the window that is dragged out of has just been
   * pressed, though not yet heard of as focused.
   */
  async function tabDropTargets({ source, stripRect }: TearOffStart): Promise<DropTarget[]> {
    const others = workspace.workspaceWindows.filter(
      (window) => window !== source && window.state.visible && !window.state.minimized,
    );
    const targets = others.map(async (window) => {
      const strip = await window.page.mainFrame.call(readStripRect, []).catch(() => null);
      const rect = stripScreenRect(window.state.contentBounds, strip);
      return rect ? [{ windowId: window.id, rect, bounds: edgesOf(window.state.bounds), source: false }] : [];
    });
    const own = { windowId: source.id, rect: stripRect, bounds: edgesOf(source.state.bounds), source: true };
    return [own, ...(await Promise.all(targets)).flat()];
  }

  async function follow(drag: Drag): Promise<void> {
    const targets = await drag.targets;
    // A page that is replaced or closed reports no release.
    const stop = drag.source.page.on('committed', ({ mainFrame }) => mainFrame && giveUp(drag));
    while (!drag.outcome) {
      const point = await screens.pointer();
      if (drag.source.state.closed) giveUp(drag);
      // Where the system doesn't tell the pointer's place, no strip can show a gap.
      if (point.exact && !drag.outcome) {
        drag.sourceLeft ||= !isNearStrip(point, drag.stripRect);
        const target = targetAt(point, targets, drag.sourceLeft);
        hover(drag, target && workspace.registry.get(target.windowId), point.x);
      }
      await pause(FOLLOW_INTERVAL_MS);
    }
    stop();
  }

  function hover(drag: Drag, window: ShellWindow | undefined, x = 0): void {
    const before = drag.hover;
    if (before && before.window !== window) events.pushToPage(before.window.page, 'tabDropHint', { x: null });
    drag.hover = window && { window, x };
    if (window && (before?.window !== window || before.x !== x))
      showTabDropHint(window, drag.tab, x - window.state.contentBounds.x);
  }

  function showTabDropHint({ page }: ShellWindow, tab: Tab, x: number): void {
    const url = tab.displayUrl || browserPageDestination(tab);
    events.pushToPage(page, 'tabDropHint', { x, title: browserPageTitle(tab), iconUrl: tab.faviconUrl, url });
  }

  async function release(drag: Drag, given: Point | undefined): Promise<TearOffAction> {
    const pointer = await screens.pointer();
    // The drag was ended by Escape.
    if (pointer.isPressed) return 'returned';
    const point = given ?? pointer;
    await drag.following;
    const { tab } = drag;
    const target = targetAt(point, await drag.targets, drag.sourceLeft);
    const window = target && workspace.registry.get(target.windowId);
    const mayGo = target?.source || (!moves.refusalFor(tab, drag.source) && (await moves.mayReload(tab)));
    if (!mayGo) return 'returned';

    if (window) {
      if (!(await moves.moveInto(tab, window, point.x))) return 'none';
      // Its gap stays open until the tab is there.
      if (drag.hover?.window === window) drag.hover = undefined;
      if (target.source) return 'returned';
      await draggedOut.bringToFront(window);
      return 'merged';
    }
    const moved = await moves.moveBrowserPageToNewWindow(tab, point, heldAt(drag.source, drag.grab));
    return moved.ok ? 'detached' : 'none';
  }

  const keep = async () => ((await screens.pointer()).isPressed ? 'none' : 'returned');

  function finish(drag: Drag, decide: () => Promise<TearOffAction>): Promise<TearOffAction> {
    drag.outcome ??= decide()
      .catch((failure) => {
        parts.warn(failure);
        return 'none' as const;
      })
      .then((action) => {
        current = undefined;
        hover(drag, undefined);
        return action;
      });
    return drag.outcome;
  }

  const giveUp = (drag: Drag) => void finish(drag, async () => 'none');

  return Object.freeze({
    get source() {
      return current?.source;
    },
    begin,
    async end(at?: Point | 'stay') {
      const drag = current;
      return drag ? finish(drag, () => (at === 'stay' ? keep() : release(drag, at))) : 'none';
    },
  });
}

/** The grab point counted from the window's outer corner. */
function heldAt({ state: { bounds, contentBounds } }: ShellWindow, grab: Point): Point {
  return { x: grab.x + contentBounds.x - bounds.x, y: grab.y + contentBounds.y - bounds.y };
}
