import type { EngineSession } from '../engine/connection.ts';
import { createEmitter } from '../engine/emitter.ts';
import { shellError } from '../engine/errors.ts';
import { createState } from '../engine/state.ts';
import type { EngineAccess } from '../internals.ts';
import { ignoreGone } from '../pages/messages.ts';
import type {
  Bounds,
  KeyRule,
  Off,
  PageView,
  ShellWindow,
  ViewEvents,
  ViewOptions,
  ViewState,
} from '../types/index.ts';
import type { FrameViewPlace, FrameViewSettings } from '../windows/frame-page.in-page.ts';
import type { OwnWindow } from '../windows/window.ts';
import { createDocumentGate } from './document-gate.ts';
import { createFrames } from './frames.ts';
import { createInput } from './input.ts';
import { BLANK_PAGE, firstAddress, type LiveView } from './live-view.ts';
import { createNavigation } from './navigation.ts';
import { createPast } from './past.ts';
import { createPictures } from './pictures.ts';
import { createLeaving, createPosts, createQuestions } from './questions.ts';
import type { ViewSessions } from './sessions.ts';
import { createTools } from './tools.ts';

export interface ViewParts {
  readonly id: number;
  readonly engine: EngineAccess;
  readonly folder: string;
  readonly own: OwnWindow;
  readonly kind: ViewKind;
  readonly options: ViewOptions;
  readonly sessions: ViewSessions;
  readonly takeQuestion: (text: string) => Promise<string> | undefined;
  readonly sharedRules: () => readonly KeyRule[];
  readonly ownWindow: (window: ShellWindow) => OwnWindow;
  /** From here on the engine may tell things about it. */
  readonly born: (live: LiveView) => void;
  readonly closed: (live: LiveView) => void;
}

export interface ViewKind {
  /** The window's own page fills it whatever its size. */
  readonly fill?: boolean;
  /** Only the shell knows of it. */
  readonly helper?: boolean;
  /** The page that another page opened, instead of a new one. */
  readonly popup?: Popup | undefined;
}

export interface Popup {
  /** By which the frame page knows it. */
  readonly question: number;
  readonly targetId: string;
  readonly url: string;
  readonly referrer: string;
}

const NO_BOUNDS: Bounds = { x: 0, y: 0, width: 0, height: 0 };

/** Puts a view into its window and makes it ready for its first address. */
export async function createView(parts: ViewParts): Promise<LiveView> {
  const { id, options, sessions } = parts;
  const key = String(id);
  const events = createEmitter<ViewEvents>();
  const documents = new Set<EngineSession>();
  const state = createState<ViewState>({
    closed: false,
    url: '',
    title: '',
    icons: [],
    loading: false,
    canGoBack: false,
    canGoForward: false,
    audible: false,
    muted: false,
    zoom: 1,
    responsive: true,
    crashed: false,
    focused: false,
    visible: options.visible ?? false,
    bounds: options.bounds ?? NO_BOUNDS,
    developerTools: false,
  });
  let own = parts.own;
  let session: EngineSession | undefined;
  let targetId = '';
  let renderers = 0;
  let ready = false;

  const posts = createPosts();
  const leaving = createLeaving(posts.leave);

  const live: LiveView = {
    id,
    key,
    options,
    scripts: options.scripts ?? [],
    events,
    state,
    documents,
    keyRules: [],
    historyKnown: undefined,
    posts,
    leaving,
    past: createPast(() => live),
    get gate() {
      return gate;
    },
    frames: createFrames(
      () => view,
      () => targetId,
    ),
    get view() {
      return view;
    },
    get own() {
      return own;
    },
    get session() {
      if (!session || state.current.closed) throw shellError('gone', 'The view is closed.');
      return session;
    },
    get targetId() {
      return targetId;
    },
    helper: parts.kind.helper ?? false,
    get ready() {
      return ready && !state.current.closed;
    },
  };

  const gate = createDocumentGate(live, leaving, parts.takeQuestion);

  function place(): FrameViewPlace {
    const { visible, bounds } = state.current;
    return {
      ...bounds,
      fill: parts.kind.fill ?? false,
      show: visible ? 'visible' : renderers > 0 ? 'unseen' : 'hidden',
    };
  }

  const applyPlace = () => own.link.command('place', key, place());

  async function keepRendering(): Promise<Off> {
    let released = false;
    renderers++;
    if (!state.current.visible) await applyPlace();
    return () => {
      if (released) return;
      released = true;
      renderers--;
      if (!state.current.visible && !state.current.closed) applyPlace().catch(ignoreGone);
    };
  }

  async function moveTo(window: ShellWindow): Promise<{ reloaded: boolean }> {
    const next = parts.ownWindow(window);
    if (next === own) return { reloaded: false };
    const history = await live.past.read();
    const place = await live.frames.main.call(readPlace, []).catch(() => undefined);
    const left = { own, url: state.current.url };
    state.change({ visible: false, focused: false, loading: false, url: '' });
    live.frames.reset();
    documents.clear();
    own = next;
    await appear();
    left.own.remove(view);
    await Promise.all([own.add(view), left.own.link.command('remove', key).catch(ignoreGone)]);
    if (left.url === '') return { reloaded: true };
    await view.load(left.url);
    await live.past.inherit(history);
    if (place) await live.frames.main.call(restorePlace, [place]).catch(() => {});
    return { reloaded: true };
  }

  async function close(): Promise<void> {
    if (!state.change({ closed: true, focused: false, visible: false })) return;
    own.remove(view);
    if (!own.window.state.closed) await own.link.command('remove', key).catch(ignoreGone);
    parts.closed(live);
    events.emit('closed', undefined);
  }

  const view: PageView = Object.freeze({
    id,
    on: events.on,
    partition: options.partition,
    get targetId() {
      return targetId;
    },
    get state() {
      return state.current;
    },
    get mainFrame() {
      return live.frames.main;
    },
    get frames() {
      return live.frames.all;
    },
    get window() {
      return own.window;
    },
    send: (channel: string, ...args: unknown[]) => live.frames.main.send(channel, ...args),
    evaluate: (...args: Parameters<PageView['evaluate']>) => live.frames.main.evaluate(...args),
    call: ((...args: Parameters<PageView['call']>) => live.frames.main.call(...args)) as PageView['call'],

    async setBounds(bounds: Bounds) {
      if (state.change({ bounds })) await applyPlace();
    },
    async setVisible(visible: boolean) {
      if (state.change({ visible })) await applyPlace();
    },
    raise: (above?: PageView) => own.raise(view, above),
    focus: () => own.link.command('focus', key),
    moveTo,
    keepRendering,
    close,

    ...createNavigation(live),
    ...createQuestions(live, posts),
    ...createInput(live, parts.sharedRules),
    ...createPictures(live, parts.engine, parts.folder, keepRendering),
    ...createTools(live, parts.engine),
  } as unknown as PageView);

  const settings: FrameViewSettings = {
    partition: options.partition,
    transparent: options.background === 'transparent',
    background: options.background ?? '#ffffff',
  };

  async function appear(): Promise<void> {
    const address = firstAddress(key);
    const appeared = sessions.targetAt(address);
    await own.link.command('add', key, settings, place(), address);
    targetId = await appeared;
    session = await sessions.attach(targetId);
    await sessions.prepareView(live);
  }

  /**
   * The engine would load the address before anything of ours is in the page. Its first request is stopped, and the
   * page loads again as if nothing had been; a blank page in between makes the engine take a new document.
   */
  async function adopt(popup: Popup): Promise<void> {
    targetId = popup.targetId;
    session = await sessions.attach(targetId);
    const stopped = popup.url === 'about:blank' ? undefined : stopFirstRequest(session);
    await own.link.command('adopt', popup.question, key, settings, place());
    await stopped;
    await sessions.prepareView(live);
    if (!stopped) return;
    await session.send('Page.navigate', { url: BLANK_PAGE });
    gate.expect(popup.url);
    void session
      .send('Page.navigate', { url: popup.url, referrer: popup.referrer, transitionType: 'link' })
      .catch(ignoreGone);
  }

  parts.born(live);
  await (parts.kind.popup ? adopt(parts.kind.popup) : appear());
  ready = true;
  if (!live.helper) await own.add(view);
  return live;
}

/** These run in the page. */
function readPlace(): { x: number; y: number } {
  return { x: scrollX, y: scrollY };
}

function restorePlace({ x, y }: { x: number; y: number }): void {
  scrollTo({ left: x, top: y, behavior: 'instant' });
}

async function stopFirstRequest(session: EngineSession): Promise<void> {
  const stopped = new Promise<void>((resolve, reject) => {
    const off = session.on('Fetch.requestPaused', ({ requestId }) => {
      off();
      session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).then(() => resolve(), reject);
    });
  });
  await session.send('Fetch.enable', { patterns: [{ urlPattern: '*', resourceType: 'Document' }] });
  await stopped;
  await session.send('Fetch.disable');
}
