import type { EngineConnection } from '../engine/connection.ts';
import { requireDiskRoom } from '../engine/disk-room.ts';
import { createEmitter } from '../engine/emitter.ts';
import { ignoreGone, shellError } from '../engine/errors.ts';
import { FRAME_PAGE_URL } from '../engine/installation.ts';
import type { EngineAccess } from '../internals.ts';
import type {
  Bounds,
  PageView,
  ShellWindow,
  Size,
  ViewOptions,
  WindowOptions,
  Windows,
  WindowsEvents,
} from '../types/index.ts';
import { isActiveApp, pressEscape } from '../x11/client.ts';
import { type ControlKey, watchControlKey } from '../x11/control-key.ts';
import type { Desktop } from './desktop.ts';
import { type FrameLink, linkFramePage } from './frame-link.ts';
import { createShellWindow, type OwnWindow } from './window.ts';

export interface OwnWindows extends Windows {
  own(window: ShellWindow): OwnWindow;
}

export interface WindowParts {
  readonly engine: EngineAccess;
  readonly name: string;
  readonly onX11: boolean;
  readonly folder: string;
  readonly desktop: Desktop;
  /** Puts the window's own page into it. */
  readonly createPage: (window: OwnWindow, options: Omit<ViewOptions, 'window'>) => Promise<PageView>;
}

const USUAL_SIZE = { width: 1200, height: 800 };
/**
 * How long a window waits for its first document. Somebody who has started the application must see it, if
 * empty.
 */
const FILL_LIMIT_MS = 10_000;
/** Windows that a shortcut of the engine's opens when it gets through: not ours, and of no use to anyone. */
const ENGINES_OWN = /^(page (chrome|view-source)|other devtools):/;

export function createWindows(parts: WindowParts): OwnWindows {
  const events = createEmitter<WindowsEvents>();
  const windows = new Map<ShellWindow, OwnWindow>();
  let lastId = 0;
  let lastFocused: ShellWindow | undefined;
  let controlKey: Promise<ControlKey | undefined> | undefined;

  if (parts.onX11) {
    parts.engine.onStart(() => {
      controlKey = watchControlKey().catch(() => undefined);
    });
    parts.engine.onEnd(async () => (await controlKey)?.release());
  }
  parts.engine.onStart(({ root }) => {
    root.on('Target.targetDestroyed', ({ targetId }) => {
      for (const own of windows.values()) if (own.link.targetId === targetId) own.closed();
    });
    root.on('Target.targetCrashed', ({ targetId }) => {
      // Nothing reaches such a window any more. The engine goes with it, and whoever hears that starts over.
      const isWindow = [...windows.values()].some((own) => own.link.targetId === targetId);
      if (!isWindow) return;
      for (const own of windows.values()) own.engineEnds();
      root.send('Browser.crash').catch(() => {});
    });
    root.on('Target.targetCreated', ({ targetInfo }) => {
      if (ENGINES_OWN.test(`${targetInfo.type} ${targetInfo.url}`))
        root.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => {});
    });
  });
  parts.engine.onEnd(() => {
    for (const own of [...windows.values()]) own.closed();
  });

  /**
   * Gives a window its keyboard back from the engine's warning of a full disk. On a full disk the engine says
   * so itself, in a bubble inside the window that takes the keyboard in the middle of a word, lies over the
   * tabs and asks to clear what other sites have stored. Nothing turns it off but its own Escape, and to the
   * display the window is still the active one. The keyboard comes back with the end of the bubble: taken
   * back earlier, it would bring the Escape to the page.
   */
  async function takeKeyboardBack(window: ShellWindow): Promise<void> {
    const isFull = await requireDiskRoom(parts.folder).then(
      () => false,
      () => true,
    );
    if (!isFull || !(await isActiveApp(parts.name))) return;
    const isElsewhere = [...windows.keys()].some(({ state }) => state.focused);
    if (isElsewhere || window.state.closed) return;
    await pressEscape();
  }

  async function open(given: WindowOptions): Promise<ShellWindow> {
    const id = ++lastId;
    const { connection } = parts.engine;
    const isFirst = windows.size === 0;
    const { displayAt, primary } = parts.desktop.screens;
    const { workArea } = given.parent ? displayAt(given.parent.state.bounds) : primary;
    const { name, onX11 } = parts;
    const awaitsPage = onX11 && given.awaitsPage === true && given.show === 'focused';
    // The first window brings the news of the displays.
    const options: WindowOptions = {
      ...(isFirst ? given : fitted(given, workArea)),
      ...(awaitsPage && { show: 'hidden' }),
    };
    const link = await openNative(connection, id, options, onX11);
    const own = createShellWindow({
      id,
      link,
      options,
      connection,
      name,
      onX11,
      isFirst,
      controlWasHeld: async (withinMs) => (await controlKey)?.wasHeld(withinMs).catch(() => false) ?? false,
    });
    await Promise.all([own.fill(parts.createPage(own, options.page)), parts.desktop.follow(link)]);
    const { window } = own;
    windows.set(window, own);
    window.on('focus', () => {
      lastFocused = window;
      events.emit('focused', window);
    });
    if (onX11) window.on('blur', () => void takeKeyboardBack(window).catch(ignoreGone));
    window.on('closed', () => {
      windows.delete(window);
      events.emit('closed', window);
    });
    if (options.parent) follow(window, options.parent);
    events.emit('opened', window);
    if (awaitsPage) whenFilled(window.page, () => own.appear().catch(ignoreGone));
    if (options.show === 'focused') await window.focus();
    return window;
  }

  return Object.freeze({
    open,
    on: events.on,
    own(window: ShellWindow) {
      const own = windows.get(window);
      if (!own) throw shellError('gone', 'The window is closed.');
      return own;
    },
    get all() {
      return [...windows.keys()];
    },
    get focused() {
      // Another may not have heard yet that the person has left it.
      if (lastFocused?.state.focused) return lastFocused;
      return [...windows.keys()].find((window) => window.state.focused);
    },
  });
}

/** Calls `then` when the page's first document has run its scripts, or may never come. */
function whenFilled(page: PageView, then: () => void): void {
  const timer = setTimeout(end, FILL_LIMIT_MS).unref();
  const offs = [
    page.on('dom-ready', ({ mainFrame }) => mainFrame && end()),
    page.on('load-failed', ({ mainFrame }) => mainFrame && end()),
    page.on('crashed', end),
    page.on('closed', end),
  ];

  function end(): void {
    clearTimeout(timer);
    for (const off of offs) off();
    then();
  }
}

/**
 * The options with a size that fits the screen. Nobody could reach the lower edge of a window that is higher.
 * One whose place was chosen stays as it is.
 */
function fitted(options: WindowOptions, room: Size): WindowOptions {
  const { bounds = USUAL_SIZE, minSize } = options;
  if ('x' in bounds || 'y' in bounds) return options;
  const atMost = ({ width, height }: Size): Size => ({
    width: Math.min(width, room.width),
    height: Math.min(height, room.height),
  });
  return { ...options, bounds: atMost(bounds), ...(minSize && { minSize: atMost(minSize) }) };
}

/** Moves a window along with its parent. The system knows no ties between such windows. */
function follow(window: ShellWindow, parent: ShellWindow): void {
  let { x, y } = parent.state.bounds;
  const offs = [
    parent.on('moved', (now) => {
      const { bounds } = window.state;
      void window.setBounds({ x: bounds.x + now.x - x, y: bounds.y + now.y - y }).catch(ignoreGone);
      ({ x, y } = now);
    }),
    parent.on('closed', () => void window.destroy()),
  ];
  window.on('closed', () => {
    for (const off of offs) off();
  });
}

function isHidden({ show }: WindowOptions): boolean {
  return show !== 'focused' && show !== 'inactive';
}

async function openNative(
  connection: EngineConnection,
  id: number,
  options: WindowOptions,
  onX11: boolean,
): Promise<FrameLink> {
  const { x, y, width, height }: Partial<Bounds> = { ...USUAL_SIZE, ...options.bounds };
  const query = new URLSearchParams({ window: String(id) });
  for (const color of [options.background, options.darkBackground])
    if (color) query.append('background', color);
  const { targetId } = await connection.root.send('Target.createTarget', {
    // The engine finds the window's document by its address; the number tells windows apart for people.
    url: `${FRAME_PAGE_URL}?${query}`,
    newWindow: true,
    ...(x !== undefined && { left: Math.round(x) }),
    ...(y !== undefined && { top: Math.round(y) }),
    width: Math.round(width),
    height: Math.round(height),
    background: options.show !== 'focused',
    // Nobody needs to see it empty, nor a floating one before it is taken from the window manager.
    ...(onX11 && (options.floating || isHidden(options)) && { windowState: 'minimized' as const }),
  });
  return linkFramePage(connection, targetId);
}
