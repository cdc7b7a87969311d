import { collectAtRest } from '../engine/collect-at-rest.ts';
import type { EngineSession } from '../engine/connection.ts';
import { ignoreGone } from '../engine/errors.ts';
import type { ElementPermission, EngineAccess, SharedKeys } from '../internals.ts';
import type { KeptState } from '../pages/kept-state.in-page.ts';
import type { ReportedKey } from '../pages/keys.in-page.ts';
import type { MessageHub } from '../pages/messages.ts';
import type { PageReport } from '../pages/observer.in-page.ts';
import { KEY_CHANNEL, PAGE_CHANNEL, STATE_CHANNEL } from '../pages/page-program.ts';
import type { Frame, PageView, ShellWindow, ViewOptions, Views, Windows } from '../types/index.ts';
import type { FrameReport } from '../windows/frame-page.in-page.ts';
import type { OwnWindow } from '../windows/window.ts';
import { createHangWatch } from './hang-watch.ts';
import { tellFailure, watchLife } from './life.ts';
import type { LiveView } from './live-view.ts';
import { isClickedOut, noteHolder } from './loans.ts';
import { createPopups, type Popups } from './popups.ts';
import { isBelieving } from './pretence.ts';
import { answerDialogs, createPost, type Post } from './questions.ts';
import { createSessions, type ViewSessions } from './sessions.ts';
import { createSharedKeys } from './shared-keys.ts';
import { hearPress, hearStrayKey } from './stray-keys.ts';
import {
  beginTypingAhead,
  followKeyboardTo,
  goesOnAtOnce,
  hearTypedAhead,
  letKeysGo,
  receiverOf,
} from './typing-ahead.ts';
import { createView, type ViewKind } from './view.ts';
import { noteClick, noteKey } from './writing.ts';

/** How long a view that was called may take to get the keyboard. */
const CALL_LIMIT_MS = 2_000;

export interface OwnViews extends Views {
  readonly sessions: ViewSessions;
  readonly keys: SharedKeys;
  readonly popups: Popups;
  readonly permissions: Post<ElementPermission, boolean>;
  readonly live: readonly LiveView[];
  /** A view that only the shell knows of. */
  createHelper(options: ViewOptions): Promise<PageView>;
  createPage(own: OwnWindow, options: Omit<ViewOptions, 'window'>): Promise<PageView>;
}

export interface ViewsParts {
  readonly engine: EngineAccess;
  readonly hub: MessageHub;
  /** Private to the application. */
  readonly folder: string;
  readonly ownWindow: (window: ShellWindow) => OwnWindow;
  readonly windows: () => Windows;
}

export function createViews({ engine, hub, folder, ownWindow, windows }: ViewsParts): OwnViews {
  const views = new Map<number, LiveView>();
  let lastId = 0;

  const sessions = createSessions({ engine, hub, watch, sharedRules: () => keys.rules });
  const keys = createSharedKeys(() => [...views.values()]);
  const hangs = createHangWatch(() => views.values());
  const permissions = createPost<ElementPermission, boolean>(false);

  engine.onStart(({ root }) => {
    root.on('Target.targetDestroyed', ({ targetId }) => void byTarget(targetId)?.view.close());
    root.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      const live = byTarget(targetId);
      if (!live?.state.change({ crashed: true, loading: false })) return;
      live.events.emit('crashed', { reason: status, exitCode: errorCode });
    });
  });

  const popups = createPopups({
    engine,
    windows,
    create: (options, popup) => create(ownWindow(options.window), options, { popup }),
  });

  hub.on(KEY_CHANNEL, ({ view, frame }, reported) => {
    const live = views.get(view.id);
    const press = reported as ReportedKey;
    live?.own.escapedKeys.seen(press);
    if (live && press.isMissed) {
      hearTypedAhead(receiverOf(live.own) ?? live, press, 'missed');
      return;
    }
    if (live) noteKey(live.own.window, press);
    if (live && press.stray) {
      if (goesOnAtOnce(live, frame, press)) live.events.emit('key', { ...press, taken: true });
      else hearStrayKey(live, { ...press, frame, ...(press.isPointer && { pressedIn: live }) }, 'view');
      return;
    }
    const isOutdated = live && isLeftTab(live) && (press.pressedAt ?? Infinity) < live.lostAt;
    // A document that arrives where the keyboard is already hears of no focus. Its keys tell.
    if (live && live.pretenders === 0 && !live.own.window.state.focused) personCame(live, frame);
    if (live && press.leadsAway && !beginTypingAhead(live, frame, press)) return;
    live?.events.emit('pressed', undefined);
    // Automation works in tabs alone. What it presses there is no wish of a person who has the keyboard elsewhere.
    const isPersons = !press.isOfLoan || live?.view === live?.own.window.page;
    if (live && isPersons) live.events.emit('key', isOutdated ? { ...press, isOutdated } : press);
    if (live) keys.pressed(live, press);
  });
  hub.on(PAGE_CHANNEL, ({ view, frame }, report) => {
    const live = views.get(view.id);
    if (live) hearPage(live, frame, report as PageReport);
  });

  hub.on(STATE_CHANNEL, ({ view }, kept) => views.get(view.id)?.past.keep(kept as KeptState | null));

  function byTarget(targetId: string): LiveView | undefined {
    return [...views.values()].find((live) => live.targetId === targetId);
  }

  function watch(live: LiveView, session: EngineSession): void {
    watchLife(live, session);
    answerDialogs(session, live.posts, live.leaving, hub.takeQuestion);
    session.on('Page.javascriptDialogOpening', () => hangs.asking(live));
    session.on('Page.javascriptDialogClosed', () => hangs.answered(live));
  }

  function hearPage(live: LiveView, frame: Frame, report: PageReport): void {
    if (report.kind === 'touched' || report.kind === 'released') live.events.emit('pressed', undefined);
    if (report.kind === 'touched') {
      noteClick(live.own.window);
      hearPress(live, report);
      live.writtenIn = frame.parent && frame;
      if (frame.parent) live.frames.main.send(PAGE_CHANNEL);
      personCame(live, frame);
      if (live.view === live.own.window.page) letKeysGo(live).catch(ignoreGone);
    } else if (report.kind === 'dropped') {
      live.writtenIn = frame.parent && frame;
      if (live.pretenders === 0) live.view.focus().catch(ignoreGone);
    } else if (report.kind === 'focus' || report.kind === 'blur') {
      if (live.pretenders === 0) followKeyboard(live, frame, report.kind);
      // Whoever comes to a page in which automation types in an embedded document must not take the caret from it.
      else if (report.kind === 'focus') followCaret(live, frame);
      if (report.kind === 'focus' && !frame.parent) letKeysGo(live).catch(ignoreGone);
    } else tellPageReport(live, frame, report);
  }

  function followCaret(live: LiveView, frame: Frame): void {
    if (frame.parent) live.writtenIn = frame;
    else live.returning = returnToFrame(live);
  }

  function followKeyboard(live: LiveView, frame: Frame, change: 'focus' | 'blur'): void {
    const { keyboardIn = frame } = live;
    if (change === 'focus') {
      if (frame.parent) live.writtenIn = frame;
      const isLate = live.tellsLate > 0 && personIsElsewhere(live);
      live.tellsLate = isLate ? live.tellsLate - 1 : 0;
      if (!isLate) gotKeyboard(live, frame);
    }
    // Of documents in different processes one may tell first that it has it, and only then the other that it lost it.
    else if (keyboardIn === frame || keyboardIn.detached) {
      changeFocus(live, false);
      void returnToFormer(live);
    }
    if ((change === 'focus') === !frame.parent) live.returning = returnToFrame(live);
  }

  /**
   * Notes that the person has come to a view, and so has left the others. An agent, whose pages only believe
   * that they have the keyboard, may be in others.
   */
  function personCame(live: LiveView, frame: Frame): void {
    // A page that was busy tells late. Taken for the one that has the keyboard, it would take that from another.
    if (!live.state.current.visible) return;
    gotKeyboard(live, frame);
    if (live.pretenders > 0 || !live.own.window.state.focused) return;
    for (const other of views.values()) if (other.own !== live.own) changeFocus(other, false);
  }

  /**
   * Notes that a view has the keyboard, and the others don't. Some pages never tell that they have lost it.
   */
  function gotKeyboard(live: LiveView, frame?: Frame): void {
    if (frame) live.keyboardIn = frame;
    live.calledAt = Number.NEGATIVE_INFINITY;
    // A busy page may tell only when another has been called, or automation lent the keyboard. The frame page would take it
    // back from that.
    const isOver = noteHolder(live) || besides(live).some(isJustCalled);
    if (!live.state.current.focused && !isOver)
      live.own.link.command('gotKeyboard', String(live.view.id)).catch(() => {});
    changeFocus(live, true);
    followKeyboardTo(live);
    for (const other of besides(live)) {
      if (other.state.current.focused) live.keyboardFrom = other.id;
      changeFocus(other, false);
    }
  }

  /**
   * Whether the person has gone on from a tab. Its page may have been busy, and still tell that it has the keyboard. The
   * window's own page may have it for a moment only, and what is pressed there counts all the same.
   */
  const isLeftTab = ({ view, own, state: { current } }: LiveView) =>
    view !== own.window.page && !(current.focused && current.visible);

  const personIsElsewhere = ({ own }: LiveView) =>
    [...views.values()].some(
      (other) => other.own !== own && !other.pretenders && other.state.current.focused,
    );

  const besides = ({ own, id }: LiveView) =>
    [...views.values()].filter((other) => other.own === own && other.id !== id);

  /**
   * Gives the keyboard back to the view that had it before, if that still believes so. A document that
   * arrives may tell that it has the keyboard, and at once that it hasn't: nobody else has lost it then.
   */
  async function returnToFormer(live: LiveView): Promise<void> {
    const former = views.get(live.keyboardFrom);
    if (!former || isBelieving(former)) return;
    // One in which automation works always believes so, but counts only where the person has clicked into it.
    if (former.pretenders > 0 && isClickedOut(former)) return;
    const hasKeyboard = await former.frames.main.call(hasFocus, []).catch(() => false);
    if (!former.state.current.visible) return;
    const isFree = [live, ...besides(live)].every(({ state }) => !state.current.focused);
    if (hasKeyboard && isFree && former.own === live.own) gotKeyboard(former);
  }

  function create(inside: OwnWindow, options: ViewOptions, kind: ViewKind = {}): Promise<LiveView> {
    const id = ++lastId;
    const isFirst = ![...views.values()].some((live) => live.options.partition === options.partition);
    return createView({
      id,
      engine,
      folder,
      own: inside,
      kind: { document: options.local && isFirst ? engine.localBlankPage : undefined, ...kind },
      options,
      sessions,
      sharedRules: () => keys.rules,
      ownWindow,
      closed: () => views.delete(id),
      // The person may have gone to another window meanwhile, and an automated page never tells that it was left.
      gotKeyboard: (live) => personIsElsewhere(live) || gotKeyboard(live),
      born: (born) => views.set(id, born),
    });
  }

  function hear(own: OwnWindow): void {
    own.link.onReport((report) => {
      const live = 'view' in report ? addressed(own, report) : undefined;
      if (live) tellFrameReport(live, report, popups, permissions);
    });
  }

  /**
   * The view that a report of the frame page is about. A key that was pressed while its view was closing, or that leads
   * away from the question for whose answer its page stands still, is the window's own page's to act on or to hand on.
   */
  function addressed(own: OwnWindow, { kind, view }: FrameReport & { view: string }): LiveView | undefined {
    const live = views.get(Number(view));
    if (kind !== 'stray-key' || !view || own.window.state.closed) return live;
    if (live && !hangs.isAsking(live)) return live;
    return views.get(own.window.page.id);
  }

  return Object.freeze({
    sessions,
    keys,
    popups,
    permissions,
    create: async (options: ViewOptions) => (await create(ownWindow(options.window), options)).view,
    createHelper: async (options: ViewOptions) =>
      (await create(ownWindow(options.window), options, { helper: true })).view,
    async createPage(own: OwnWindow, options: Omit<ViewOptions, 'window'>) {
      hear(own);
      const live = await create(own, { visible: true, ...options, window: own.window }, { fill: true });
      const follow = () => {
        const { width, height } = own.window.state.contentBounds;
        live.state.change({ bounds: { x: 0, y: 0, width, height } });
      };
      own.window.on('resized', follow);
      follow();
      collectAtRest(live.session);
      collectAtRest(own.link.session);
      return live.view;
    },
    get live() {
      return [...views.values()];
    },
    get all() {
      return [...views.values()].filter((live) => !live.helper).map((live) => live.view);
    },
    byId: (id: number) => views.get(id)?.view,
    byTargetId: (targetId: string) => byTarget(targetId)?.view,
  });
}

/**
 * Gives the keyboard back to an embedded document. Whoever wrote in an embedded document goes on there,
 * unless the page itself has put the keyboard somewhere.
 */
async function returnToFrame(live: LiveView): Promise<void> {
  const { writtenIn } = live;
  if (!writtenIn || writtenIn.detached) return;
  const isFree = await live.frames.main
    .call(hasFreeKeyboard, [], { timeoutMs: CALL_LIMIT_MS })
    .catch(() => false);
  if (!isFree || live.writtenIn !== writtenIn) return;
  writtenIn.send(PAGE_CHANNEL);
  // Its answer comes when it has taken it.
  await writtenIn.evaluate('true', { timeoutMs: CALL_LIMIT_MS }).catch(() => {});
}

/** Runs in the page. */
const hasFocus = () => document.hasFocus();

/** Runs in the page. */
function hasFreeKeyboard(): boolean {
  return document.hasFocus() && (document.activeElement ?? document.body) === document.body;
}

/** Whether it has been given the keyboard, and has yet to tell that it has it. */
export const isJustCalled = ({ calledAt }: LiveView) => performance.now() - calledAt < CALL_LIMIT_MS;

export function changeFocus(live: LiveView, focused: boolean): void {
  if (!live.state.change({ focused })) return;
  if (!focused) live.lostAt = Date.now();
  live.events.emit(focused ? 'focus' : 'blur', undefined);
  live.own.focusMoved();
}

function tellPageReport(live: LiveView, frame: Frame, report: PageReport): void {
  const { events, state } = live;
  const isErrorPage = frame.url.startsWith('chrome-error:');
  if (report.kind === 'head' && !isErrorPage) {
    const { title, icons } = report;
    if (state.change({ title })) events.emit('title', title);
    if (state.change({ icons })) events.emit('icons', icons);
  }
  if (report.kind === 'link') events.emit('link-hovered', report.url);
  if (report.kind === 'outside-link') events.emit('outside-link', { url: report.url, frame });
  if (report.kind === 'zoom') events.emit('zoom-requested', report.direction);
  if (report.kind === 'step') events.emit('step-requested', report.direction);
  if (report.kind === 'menu') events.emit('context-menu', { ...report.menu, frame });
}

function tellFrameReport(
  live: LiveView,
  report: FrameReport,
  popups: Popups,
  permissions: Post<ElementPermission, boolean>,
): void {
  const { events, state } = live;
  if (report.kind === 'load-aborted')
    tellFailure(live, { code: report.code, description: report.reason, url: report.url }, report.mainFrame);
  if (report.kind === 'zoom') events.emit('zoom-requested', report.direction);
  if (report.kind === 'audible' && state.change({ audible: report.audible }))
    events.emit('audible', report.audible);
  if (report.kind === 'stray-key')
    hearStrayKey(
      live,
      { ...report.stroke, pressedAt: report.pressedAt },
      report.again ? 'missed' : 'frame-page',
    );
  if (report.kind === 'close') events.emit('close-requested', undefined);
  if (report.kind === 'new-window')
    void popups.wanted(live, report.question, report.request).catch(ignoreGone);
  if (report.kind === 'permission') {
    const { question, permission, url } = report;
    void permissions
      .ask({ view: live.view, permission, url })
      .then((allow) => live.own.link.command('answer', question, allow))
      .catch(ignoreGone);
  }
}
