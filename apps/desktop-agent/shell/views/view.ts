import type { EngineSession } from '../engine/connection.ts';
import { createEmitter } from '../engine/emitter.ts';
import { shellError } from '../engine/errors.ts';
import { createState } from '../engine/state.ts';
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
import type { FrameViewPlace } from '../windows/frame-page.in-page.ts';
import type { OwnWindow } from '../windows/window.ts';
import { createFrames } from './frames.ts';
import { createInput } from './input.ts';
import { firstAddress, type LiveView } from './live-view.ts';
import { createNavigation } from './navigation.ts';
import { createPictures } from './pictures.ts';
import type { OwnSessions } from './sessions.ts';

export interface ViewParts {
  readonly id: number;
  readonly own: OwnWindow;
  /** The window's own page fills it whatever its size. */
  readonly fill: boolean;
  readonly options: ViewOptions;
  readonly sessions: OwnSessions;
  readonly sharedRules: () => readonly KeyRule[];
  readonly ownWindow: (window: ShellWindow) => OwnWindow;
  /** From here on the engine may tell things about it. */
  readonly born: (live: LiveView) => void;
  readonly closed: (live: LiveView) => void;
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

  const live: LiveView = {
    id,
    key,
    options,
    scripts: options.scripts ?? [],
    events,
    state,
    documents,
    keyRules: [],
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
  };

  function place(): FrameViewPlace {
    const { visible, bounds } = state.current;
    return { ...bounds, fill: parts.fill, show: visible ? 'visible' : renderers > 0 ? 'unseen' : 'hidden' };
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
    moveTo: async () => {
      throw new Error('unfinished');
    },
    keepRendering,
    close,

    ...createNavigation(live, () => () => {}),
    ...createInput(live, parts.sharedRules),
    ...createPictures(live, keepRendering),
  } as unknown as PageView);

  async function attach(window: OwnWindow): Promise<void> {
    own = window;
    const address = firstAddress(key);
    const appeared = sessions.targetAt(address);
    const settings = {
      partition: options.partition,
      transparent: options.background === 'transparent',
      background: options.background ?? '#ffffff',
    };
    await own.link.command('add', key, settings, place(), address);
    targetId = await appeared;
    await sessions.open(live, targetId, (opened) => {
      session = opened;
    });
    await own.add(view);
  }

  parts.born(live);
  await attach(parts.own);
  return live;
}
