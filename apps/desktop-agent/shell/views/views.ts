import type { EngineSession } from '../engine/connection.ts';
import type { EngineAccess } from '../internals.ts';
import { ignoreGone, type MessageHub } from '../pages/messages.ts';
import type { PageReport } from '../pages/observer.in-page.ts';
import { KEY_CHANNEL, PAGE_CHANNEL } from '../pages/page-program.ts';
import type {
  Frame,
  KeyPress,
  KeyRule,
  PageView,
  ShellWindow,
  ViewOptions,
  Views,
  Windows,
} from '../types/index.ts';
import type { FrameReport } from '../windows/frame-page.in-page.ts';
import type { OwnWindow } from '../windows/window.ts';
import { tellFailure, watchLife } from './life.ts';
import type { LiveView } from './live-view.ts';
import { createPopups, type Popups } from './popups.ts';
import { answerDialogs } from './questions.ts';
import { createSessions, type OwnSessions } from './sessions.ts';
import { createView, type Popup } from './view.ts';

export interface OwnViews extends Views {
  readonly sessions: OwnSessions;
  readonly live: readonly LiveView[];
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

  const sessions = createSessions({
    engine,
    hub,
    watch,
    live: (view) => liveOf(view),
    find: findFrame,
    inPartition: () => Promise.reject(new Error('unfinished')),
  });

  engine.onStart(({ root }) => {
    root.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      const live = byTarget(targetId);
      if (!live?.state.change({ crashed: true, loading: false })) return;
      live.events.emit('crashed', { reason: status, exitCode: errorCode });
    });
  });

  const popups = createPopups({
    engine,
    windows,
    create: (options, popup) => create(ownWindow(options.window), options, false, popup),
  });

  hub.on(KEY_CHANNEL, ({ view }, press) => views.get(view.id)?.events.emit('key', press as KeyPress));
  hub.on(PAGE_CHANNEL, ({ view, frame }, report) => {
    const live = views.get(view.id);
    if (live) tellPageReport(live, frame, report as PageReport);
  });

  function liveOf(view: PageView): LiveView {
    const live = views.get(view.id);
    if (!live) throw new Error('The view is closed.');
    return live;
  }

  function byTarget(targetId: string): LiveView | undefined {
    return [...views.values()].find((live) => live.targetId === targetId);
  }

  function findFrame(frameOrTargetId: string) {
    for (const live of views.values()) {
      const frame = live.frames.byId(frameOrTargetId);
      if (frame) return { view: live.view, frame };
    }
    return undefined;
  }

  function watch(live: LiveView, session: EngineSession): Promise<unknown> {
    watchLife(live, session);
    answerDialogs(session, live.posts, live.leaving, hub.takeQuestion);
    return live.gate.watch(session, session === live.session);
  }

  async function create(
    own: OwnWindow,
    options: ViewOptions,
    fill: boolean,
    popup?: Popup,
  ): Promise<PageView> {
    const id = ++lastId;
    const live = await createView({
      id,
      engine,
      folder,
      own,
      fill,
      options,
      sessions,
      takeQuestion: hub.takeQuestion,
      ...(popup && { popup }),
      sharedRules: (): readonly KeyRule[] => [],
      ownWindow,
      closed: () => views.delete(id),
      born: (born) => views.set(id, born),
    }).catch((error) => {
      views.delete(id);
      throw error;
    });
    return live.view;
  }

  function hear(own: OwnWindow): void {
    own.link.onReport((report) => {
      const live = 'view' in report ? views.get(Number(report.view)) : undefined;
      if (live) tellFrameReport(live, report, popups);
    });
  }

  return Object.freeze({
    sessions,
    create: (options: ViewOptions) => create(ownWindow(options.window), options, false),
    async createPage(own: OwnWindow, options: Omit<ViewOptions, 'window'>) {
      hear(own);
      const page = await create(own, { visible: true, ...options, window: own.window }, true);
      const follow = () => {
        const { width, height } = own.window.state.contentBounds;
        views.get(page.id)?.state.change({ bounds: { x: 0, y: 0, width, height } });
      };
      own.window.on('resized', follow);
      follow();
      return page;
    },
    get live() {
      return [...views.values()];
    },
    get all() {
      return [...views.values()].map((live) => live.view);
    },
    byId: (id: number) => views.get(id)?.view,
    byTargetId: (targetId: string) => byTarget(targetId)?.view,
  });
}

function tellPageReport(live: LiveView, frame: Frame, report: PageReport): void {
  const { events, state } = live;
  if (report.kind === 'focus' || report.kind === 'blur') {
    const focused = report.kind === 'focus';
    if (!state.change({ focused })) return;
    events.emit(report.kind, undefined);
    live.own.focusMoved();
  }
  const isErrorPage = frame.url.startsWith('chrome-error:');
  if (report.kind === 'head' && !isErrorPage) {
    const { title, icons } = report;
    if (state.change({ title })) events.emit('title', title);
    if (state.change({ icons })) events.emit('icons', icons);
  }
  if (report.kind === 'link') events.emit('link-hovered', report.url);
  if (report.kind === 'zoom') events.emit('zoom-requested', report.direction);
  if (report.kind === 'menu') events.emit('context-menu', { ...report.menu, frame });
}

function tellFrameReport(live: LiveView, report: FrameReport, popups: Popups): void {
  const { events, state } = live;
  if (report.kind === 'load-aborted')
    tellFailure(live, { code: report.code, description: report.reason, url: report.url }, report.mainFrame);
  if (report.kind === 'audible' && state.change({ audible: report.audible }))
    events.emit('audible', report.audible);
  if (report.kind === 'close') events.emit('close-requested', undefined);
  if (report.kind === 'new-window')
    void popups.wanted(live, report.question, report.request).catch(ignoreGone);
  if (report.kind === 'permission')
    void live.own.link.command('answer', report.question, false).catch(ignoreGone);
}
