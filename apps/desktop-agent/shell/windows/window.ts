import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { EngineConnection, Params } from '../engine/connection.ts';
import { createEmitter } from '../engine/emitter.ts';
import { ignoreGone, shellError, unsupported } from '../engine/errors.ts';
import { createState } from '../engine/state.ts';
import { answer } from '../pages/answer.in-page.ts';
import type {
  Bounds,
  Done,
  Off,
  PageView,
  Point,
  ShellWindow,
  Size,
  WindowEvents,
  WindowOptions,
  WindowState,
} from '../types/index.ts';
import { type FloatingWindow, floatWindow } from '../x11/floating-window.ts';
import { mapWithoutFocus } from '../x11/restore-window.ts';
import { type EscapedKeys, SUSPICION_MS, watchEscapedKeys } from './escaped-keys.ts';
import type { FrameLink } from './frame-link.ts';
import type { ReportedWindow } from './frame-page.in-page.ts';

/** A window with what only the shell may do to it. */
export interface OwnWindow {
  readonly window: ShellWindow;
  readonly link: FrameLink;
  readonly escapedKeys: EscapedKeys;
  readonly isFloating: boolean;
  /** Takes the window's own page; called once, before anyone else sees the window. */
  fill(page: Promise<PageView>): Promise<void>;
  /** Shows a window that was kept back until its page could take keys, unless it was shown or put away since. */
  appear(): Promise<void>;
  /** Makes a view's page. The engine crashes when a window closes during that, so closing waits for it. */
  whileOpen(birth: () => Promise<void>): Promise<void>;
  add(view: PageView): Promise<void>;
  remove(view: PageView): void;
  raise(view: PageView, above?: PageView): Promise<void>;
  /** Views tell when the keyboard comes and goes: the window has it while one of them has. */
  focusMoved(): void;
  /** The person is in another window. What the views tell of the keyboard during this work isn't their coming back. */
  whileLeft(work: () => Promise<void>): Promise<void>;
  /** The engine is about to end and takes the window along; its views may go long before. */
  engineEnds(): void;
  /** The native window is gone. */
  closed(): void;
}

export interface WindowParts {
  readonly id: number;
  readonly link: FrameLink;
  readonly options: WindowOptions;
  readonly connection: EngineConnection;
  readonly name: string;
  /** The window is one of an X11 display. */
  readonly onX11: boolean;
  /** Opened while there was no other. */
  readonly isFirst: boolean;
  /** Whether the person has held Control within this time, in whatever window or popup. */
  readonly controlWasHeld: (withinMs: number) => Promise<boolean>;
}

type CloseGuard = () => 'close' | 'stay' | Promise<'close' | 'stay'>;
type NativeState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

/**
 * How long the keyboard may be with none of the views. A view loses the keyboard a moment before the next one
 * has it.
 */
const FOCUS_SETTLE_MS = 30;
/**
 * The same when the view was hidden or closed: it leaves the keyboard to another of the window's, which takes
 * longer.
 */
const FOCUS_RESCUE_MS = 500;
/**
 * How long a page may take to tell whether it has the keyboard. A page that hangs has no say in where the
 * keyboard is.
 */
const FOCUS_ANSWER_MS = 2_000;

/** The widest border of a window, left and right together. */
const WIDEST_BORDER = 32;

/**
 * How long a window's page may take to be there. A page that is not there by then never will be, and must not
 * keep its window open.
 */
const BIRTH_LIMIT_MS = 20_000;

const SETTLE_TRIES = 20;
const RESTORE_TRIES = 500;
/**
 * How often a window's place is asked for. Another window manager may tell the engine another place than the
 * display server tells us.
 */
const PLACE_TRIES = 100;

const NO_BOUNDS: Bounds = { x: 0, y: 0, width: 0, height: 0 };

export function createShellWindow({
  id,
  link,
  options,
  connection,
  name,
  onX11,
  isFirst,
  controlWasHeld,
}: WindowParts): OwnWindow {
  const events = createEmitter<WindowEvents>();
  const guards = new Set<CloseGuard>();
  const state = createState<WindowState>({
    closed: false,
    title: options.title,
    bounds: NO_BOUNDS,
    contentBounds: NO_BOUNDS,
    visible: false,
    focused: false,
    minimized: false,
    maximized: false,
    fullScreen: false,
  });
  let page: PageView | undefined;
  let views: PageView[] = [];
  let minSize = options.minSize;
  let normalBounds = NO_BOUNDS;
  let beforeMinimized: NativeState = 'normal';
  let givenSize: Size | undefined;
  let hidden = options.show !== 'focused' && options.show !== 'inactive';
  let mayAppear = hidden;
  let closing: Promise<boolean> | undefined;
  let engineIsEnding = false;
  let takesViews = true;
  const births = new Set<Promise<void>>();
  let nativeId: Promise<number> | undefined;
  /** How much larger an ordinary window is than its page. */
  let usualBorder: Size | undefined;
  let nativeCorner: Point = NO_BOUNDS;
  let focusMoves = 0;
  let isLeft = false;
  let lastFocused: PageView | undefined;
  let floating: FloatingWindow | undefined;
  let floats = onX11 && options.floating !== undefined;
  /**
   * Whether a floating window has the keyboard: a click makes its page active, too, and leaves the keyboard
   * where it is.
   */
  let hasKeyboard = false;
  const escapedKeys = watchEscapedKeys();
  /**
   * Whether the frame page is about to be loaded again, which only a key that got through to the engine does.
   */
  let reloadAsked = false;

  link.onReport((report) => {
    if (report.kind === 'window') void update(report.change).catch(ignoreGone);
  });
  link.session.on('Page.frameStartedNavigating', ({ frameId }) => {
    if (frameId === link.targetId) reloadAsked = true;
  });
  link.session.on('Page.javascriptDialogOpening', ({ type }) => {
    if (type === 'beforeunload') void answerEngine();
  });

  /**
   * Answers the engine's question whether the window may be left: the person wants to close it, or a key got
   * through that would close or reload all of it.
   */
  async function answerEngine(): Promise<void> {
    const seenByPage = reloadAsked || escapedKeys.suspected;
    // The list of a select field, a calendar or the print dialog keeps the keys from every page.
    const seenByDisplay = controlWasHeld(SUSPICION_MS);
    reloadAsked = false;
    const accept = closing !== undefined;
    // At once: the engine's question covers those that the guards may have for the person.
    await link.session.send('Page.handleJavaScriptDialog', { accept }).catch(ignoreGone);
    if (accept) return;
    const byKey = seenByPage || (await seenByDisplay);
    await regainKeyboard(byKey).catch(ignoreGone);
    if (!byKey && (await askGuards())) await destroy();
  }

  /**
   * Takes the keyboard back. The engine's question takes the keyboard from the views, and every key gets
   * through until it is given back.
   */
  async function regainKeyboard(byKey: boolean): Promise<void> {
    if (byKey) escapedKeys.unwatched();
    await link.session.send('Page.bringToFront');
  }

  async function askGuards(): Promise<boolean> {
    for (const guard of [...guards]) if ((await guard()) === 'stay') return false;
    return true;
  }

  async function update(change?: string): Promise<void> {
    const { reported, bounds, native } = await readSettled();
    keepSize(bounds, native);
    if (native === 'normal') normalBounds = bounds;
    if (native !== 'minimized') beforeMinimized = native;
    const before = state.current;
    nativeCorner = bounds;
    // The document hears of a move later than the engine, but knows at any time where it lies in its window.
    const inside = insideOf(reported.bounds, reported.contentBounds);
    const contentBounds = { ...inside, x: bounds.x + inside.x, y: bounds.y + inside.y };
    floating?.cutOut(inside, reported.scale);
    const changed = state.change({
      bounds: options.floating ? contentBounds : bounds,
      contentBounds,
      visible: !hidden && native !== 'minimized',
      minimized: native === 'minimized' && !hidden,
      maximized: native === 'maximized',
      fullScreen: native === 'fullscreen',
    });
    if (changed) tellChanges(before, state.current);
    if (change === 'focus' || change === 'blur') focusMoved();
  }

  /**
   * Reads the window's measures when they fit together. The window changes first and its document a moment
   * later; half of each would be neither.
   */
  async function readSettled() {
    for (let tries = 1; ; tries++) {
      const [reported, { bounds, native }] = await Promise.all([link.call(reportedWindow), readNative()]);
      const border = difference(bounds, reported.contentBounds);
      const fits =
        sameSize(reported.bounds, bounds) &&
        border.width <= WIDEST_BORDER &&
        (native !== 'normal' || sameSize(border, usualBorder ?? border));
      if (fits || tries === SETTLE_TRIES) {
        if (native === 'normal') usualBorder = border;
        return { reported, bounds, native };
      }
      await new Promise((resolve) => setTimeout(resolve, 10));
    }
  }

  function tellChanges(before: WindowState, now: WindowState): void {
    if (before.bounds.x !== now.bounds.x || before.bounds.y !== now.bounds.y)
      events.emit('moved', now.bounds);
    if (!sameSize(before.bounds, now.bounds) || !sameSize(before.contentBounds, now.contentBounds))
      events.emit('resized', now.bounds);
    if (before.visible !== now.visible) events.emit(now.visible ? 'shown' : 'hidden', undefined);
    if (!before.minimized && now.minimized) events.emit('minimized', undefined);
    if (!before.maximized && now.maximized) events.emit('maximized', undefined);
    if (before.fullScreen !== now.fullScreen) events.emit('full-screen', now.fullScreen);
    const special = ({ minimized, maximized, fullScreen }: WindowState) =>
      minimized || maximized || fullScreen;
    if (special(before) && !special(now)) events.emit('restored', undefined);
  }

  /** Puts the size right that the host asked for. The engine lets such windows have any. */
  function keepSize(bounds: Bounds, native: NativeState): void {
    if (native !== 'normal') return;
    givenSize ??= bounds;
    const wanted = options.resizable === false ? givenSize : bounds;
    const width = Math.max(wanted.width, minSize?.width ?? 0);
    const height = Math.max(wanted.height, minSize?.height ?? 0);
    if (width !== bounds.width || height !== bounds.height)
      void setNative({ width, height }).catch(ignoreGone);
  }

  async function readNative(): Promise<{ bounds: Bounds; native: NativeState }> {
    const { bounds } = await link.session.send('Browser.getWindowForTarget');
    const { left = 0, top = 0, width = 0, height = 0, windowState = 'normal' } = bounds;
    return { bounds: { x: left, y: top, width, height }, native: windowState };
  }

  async function setNative(bounds: Params<'Browser.setWindowBounds'>['bounds']): Promise<void> {
    const { width = givenSize?.width, height = givenSize?.height } = bounds;
    if (width !== undefined && height !== undefined) givenSize = { width, height };
    nativeId ??= link.session.send('Browser.getWindowForTarget').then(({ windowId }) => windowId);
    await link.session.send('Browser.setWindowBounds', { windowId: await nativeId, bounds });
  }

  /** Carries something out and settles when `state` tells it. */
  async function changing(work: Promise<unknown>): Promise<void> {
    await work;
    await update();
  }

  async function setNativeState(windowState: NativeState): Promise<void> {
    const { native } = await readNative();
    if (native === windowState) return;
    // The engine goes from one special state to another only through the ordinary one.
    if (native !== 'normal' && windowState !== 'normal') await setNative({ windowState: 'normal' });
    await changing(
      setNative({ windowState }).then(() => (native === 'minimized' ? untilRestored() : undefined)),
    );
  }

  async function show({ focus = true }: { readonly focus?: boolean } = {}): Promise<void> {
    hidden = false;
    mayAppear = false;
    await floating?.show();
    if (!floating && (await readNative()).native === 'minimized') {
      const wanted = beforeMinimized;
      if (!focus && onX11) await restoreWithoutFocus();
      await setNativeState('normal');
      if (wanted !== 'normal') await untilRestored().then(() => setNativeState(wanted));
    }
    await update();
    if (focus) await focusWindow();
  }

  async function appear(): Promise<void> {
    if (!mayAppear || state.current.closed) return;
    hidden = false;
    mayAppear = false;
    // Then the keyboard goes straight to it, and no key gets lost or late on the way.
    await page?.focus();
    await setNativeState('normal');
    await becomeOrdinary();
    if (!(await getsKeyboard())) await focusWindow();
  }

  /**
   * Whether the window gets the keyboard by itself: the window manager gives it to one that is restored, most
   * of the time.
   */
  function getsKeyboard(): Promise<boolean> {
    if (state.current.focused) return Promise.resolve(true);
    return new Promise((resolve) => {
      const timer = setTimeout(end, FOCUS_RESCUE_MS);
      const off = events.on('focus', end);

      function end(): void {
        clearTimeout(timer);
        off();
        resolve(state.current.focused);
      }
    });
  }

  async function hide(): Promise<void> {
    hidden = true;
    mayAppear = false;
    if (!floating) return setNativeState('minimized');
    floating.returnKeyboard();
    await floating.hide();
    await update();
  }

  /** Makes the window a floating one. Where the system has no such windows, it stays an ordinary one. */
  async function float(cornerRadius: number): Promise<void> {
    if (onX11) floating = await withMark((mark) => floatWindow(mark, cornerRadius)).catch(() => undefined);
    floats = floating !== undefined;
    focusMoved();
    if (floating) await untilAt(floating.place);
    await setBounds(options.bounds ?? {});
  }

  /**
   * Waits until the window is at its place. The engine puts it back to where it believes it to be, until it
   * has heard where the window manager left it.
   */
  async function untilAt(place: Bounds): Promise<void> {
    for (let tries = 0; tries < PLACE_TRIES; tries++) {
      const [{ scale }, { bounds }] = await Promise.all([link.call(reportedWindow), readNative()]);
      const isThere = (['x', 'y', 'width', 'height'] as const).every(
        (side) => Math.abs(bounds[side] * scale - place[side]) <= scale,
      );
      if (isThere) break;
      await new Promise((resolve) => setTimeout(resolve, 10));
    }
    await update();
  }

  /** Does something with the window of the display that is known by a mark in its title. */
  async function withMark<Result>(work: (mark: string) => Promise<Result>): Promise<Result> {
    const mark = randomUUID();
    await dress(state.current.title, ` ${mark}`);
    return work(mark).finally(() => dress(state.current.title));
  }

  /**
   * Shows a minimised window again and leaves the keyboard where it is. Where this fails, the engine shows
   * the window afterwards, with the focus.
   */
  async function restoreWithoutFocus(): Promise<void> {
    const isMapped = await withMark(mapWithoutFocus).then(
      () => true,
      () => false,
    );
    // The engine learns of it a moment later, and would restore the window once more.
    if (isMapped) await untilRestored();
  }

  /**
   * Waits until the engine knows that the window is shown again. The engine hears of it from the system,
   * perhaps after the last event that the window tells of.
   */
  async function untilRestored(): Promise<void> {
    for (let tries = 0; tries < RESTORE_TRIES && (await readNative()).native === 'minimized'; tries++)
      await new Promise((resolve) => setTimeout(resolve, 10));
  }

  async function focusWindow(): Promise<void> {
    if (hidden) return show();
    if (floating) {
      await floating.takeKeyboard();
      hasKeyboard = true;
    } else await link.session.send('Page.bringToFront');
    // The one that had the keyboard last may not have told yet that it has it again.
    const last = views.find((view) => view === lastFocused && view.state.visible);
    const focused = views.find((view) => view.state.focused) ?? last ?? page;
    await focused?.focus();
    // A click may have made its page active before.
    if (floating) focusMoved();
  }

  function focusMoved(): void {
    const move = ++focusMoves;
    const now = views.find((view) => view.state.focused);
    if (now) {
      lastFocused = now;
      settleFocus();
    } else void untilHandedOn().then(() => move === focusMoves && settleFocus());
  }

  async function whileLeft(work: () => Promise<void>): Promise<void> {
    isLeft = true;
    try {
      await work();
    } finally {
      isLeft = false;
      focusMoved();
    }
  }

  function settleFocus(): void {
    if (isLeft) return;
    const pageIsActive = views.some((view) => view.state.focused);
    if (state.current.focused && !pageIsActive) hasKeyboard = false;
    const focused = floats ? hasKeyboard : pageIsActive;
    if (state.change({ focused })) events.emit(focused ? 'focus' : 'blur', undefined);
  }

  /** Waits until a view of this window that gets the keyboard next has told so, also on a busy machine. */
  async function untilHandedOn(): Promise<void> {
    const isLeft = lastFocused?.state.visible === false;
    await link.call(answer).catch(ignoreGone);
    await pause(isLeft ? FOCUS_RESCUE_MS : FOCUS_SETTLE_MS, undefined, { ref: false });
    const shown = views.filter((view) => view.state.visible);
    await Promise.allSettled(shown.map((view) => view.call(answer, [], { timeoutMs: FOCUS_ANSWER_MS })));
  }

  async function close(): Promise<boolean> {
    if (state.current.closed) return true;
    if (!(await askGuards())) return false;
    await destroy();
    return true;
  }

  function destroy(): Promise<boolean> {
    closing ??= new Promise((resolve) => {
      if (state.current.closed) return resolve(true);
      events.on('closed', () => resolve(true));
      takesViews = false;
      Promise.race([Promise.allSettled(births), pause(BIRTH_LIMIT_MS, undefined, { ref: false })])
        .then(() => connection.root.send('Target.closeTarget', { targetId: link.targetId }))
        .catch(ignoreGone);
    });
    return closing;
  }

  async function whileOpen(birth: () => Promise<void>): Promise<void> {
    if (!takesViews) throw shellError('gone', 'The window is closed.');
    const born = birth();
    births.add(born);
    await born.finally(() => births.delete(born));
  }

  function closed(): void {
    focusMoves++;
    floating?.release();
    if (!state.change({ closed: true, visible: false, focused: false })) return;
    for (const view of [...views]) void view.close();
    events.emit('closed', undefined);
  }

  /**
   * Gives the window its title. The system's lists of windows need the application's name, its own title bar
   * does not.
   */
  function dress(title: string, mark = ''): Promise<void> {
    return link.command('dress', nativeTitle(name, title) + mark, title || name, options.frame !== 'none');
  }

  /**
   * Moves and resizes the window. What is left out stays as it is. Those of a floating window are its page's.
   */
  async function setBounds({ x, y, width, height }: Partial<Bounds>): Promise<void> {
    const { contentBounds } = state.current;
    const corner = options.floating ? insideOf(nativeCorner, contentBounds) : { x: 0, y: 0 };
    const border = options.floating && usualBorder ? usualBorder : { width: 0, height: 0 };
    const more = (value: number | undefined, by: number) => (value === undefined ? undefined : value + by);
    const [left, top] = [more(x, -corner.x), more(y, -corner.y)];
    await changing(
      setNative(
        defined({ left, top, width: more(width, border.width), height: more(height, border.height) }),
      ),
    );
  }

  /**
   * Gives a window its ordinary size. The engine opens it maximized when the last one was, whatever bounds it is given.
   * That suits the first window of a session, which is left as the person had it, and no other.
   */
  async function becomeOrdinary(): Promise<void> {
    if (isFirst || !state.current.maximized) return;
    await setNativeState('normal');
    if (options.bounds) await setBounds(options.bounds);
  }

  function order(): Promise<void> {
    return link.command(
      'order',
      views.map((view) => String(view.id)),
    );
  }

  const window: ShellWindow = Object.freeze({
    id,
    on: events.on,
    get page() {
      if (!page) throw new Error('The window is not ready yet.');
      return page;
    },
    get views() {
      return views;
    },
    get state() {
      return state.current;
    },
    get closing() {
      return engineIsEnding || closing !== undefined;
    },
    get normalBounds() {
      return normalBounds;
    },
    get minSize() {
      return minSize ?? { width: 0, height: 0 };
    },
    setBounds,
    async setMinSize(size: Size) {
      minSize = size;
      await update();
    },
    async center() {
      const area = await link.call(availableArea);
      const { width, height } = state.current.bounds;
      const left = area.x + (area.width - width) / 2;
      const top = area.y + (area.height - height) / 2;
      await changing(setNative(defined({ left, top })));
    },
    async setTitle(title: string) {
      if (state.change({ title })) await dress(title);
    },
    setBackground: (color: string) => link.command('setBackground', color),
    show,
    hide,
    focus: focusWindow,
    minimize: () => setNativeState('minimized'),
    maximize: () => setNativeState('maximized'),
    setFullScreen: (fullScreen: boolean) => setNativeState(fullScreen ? 'fullscreen' : 'normal'),
    restore: () => setNativeState('normal'),
    setInTaskbar: cannot('take a window out of the task bar'),
    setOnAllWorkspaces: cannot('show a window on all workspaces'),
    guardClose(guard: CloseGuard): Off {
      guards.add(guard);
      return () => void guards.delete(guard);
    },
    close,
    async destroy() {
      await destroy();
    },
  });

  return Object.freeze({
    window,
    link,
    escapedKeys,
    isFloating: options.floating !== undefined,
    appear,
    focusMoved,
    whileLeft,
    engineEnds() {
      engineIsEnding = true;
    },
    closed,
    whileOpen,
    async fill(created: Promise<PageView>) {
      [page] = await Promise.all([created, changing(dress(options.title)).then(becomeOrdinary)]);
      if (options.floating) await float(options.floating.cornerRadius);
      if (hidden && !floating) await changing(setNative({ windowState: 'minimized' }));
      if (!hidden) await floating?.show();
    },
    async add(view: PageView) {
      if (state.current.closed) throw shellError('gone', 'The window is closed.');
      views = [...views, view];
    },
    remove(view: PageView) {
      views = views.filter((other) => other !== view);
      focusMoved();
    },
    async raise(view: PageView, above?: PageView) {
      const others = views.filter((other) => other !== view);
      const index = above ? others.indexOf(above) + 1 : others.length;
      views = others.toSpliced(index, 0, view);
      await order();
    },
  });
}

/** The place of an area within another. */
function insideOf(outer: Point, inner: Bounds): Bounds {
  return { ...inner, x: inner.x - outer.x, y: inner.y - outer.y };
}

function sameSize(one: Size, other: Size): boolean {
  return one.width === other.width && one.height === other.height;
}

function difference(outer: Size, inner: Size): Size {
  return { width: outer.width - inner.width, height: outer.height - inner.height };
}

/**
 * The window's title as the engine shows it, which puts the application's name before every one that does not begin
 * with it.
 */
function nativeTitle(name: string, title: string): string {
  // A part of the name, as the name of a test build has it, says no more.
  if (!title || `${name} `.startsWith(`${title} `)) return name;
  return title.startsWith(name) ? title : `${name} - ${title}`;
}

function defined(bounds: {
  left?: number | undefined;
  top?: number | undefined;
  width?: number | undefined;
  height?: number | undefined;
}) {
  const given = Object.entries(bounds).filter(([, value]) => value !== undefined);
  return Object.fromEntries(given.map(([side, value]) => [side, Math.round(value as number)]));
}

function cannot(what: string): () => Promise<Done> {
  return async () => unsupported(`This desktop shell cannot ${what}.`);
}

/** Runs in the frame page. */
function reportedWindow(): ReportedWindow {
  return (globalThis as unknown as { shellFrame: { state(): ReportedWindow } }).shellFrame.state();
}

/** Runs in the frame page. */
function availableArea(): Bounds {
  const {
    availLeft = 0,
    availTop = 0,
    availWidth,
    availHeight,
  } = screen as Screen & { availLeft?: number; availTop?: number };
  return { x: availLeft, y: availTop, width: availWidth, height: availHeight };
}
