/*
 * Builds a view around one engine page and keeps it the same object while that page is replaced
 * underneath. createView shares one mutable record, live, with the helpers for frames, input,
 * navigation and place, and gives callers the frozen PageView. The page is either born new or
 * adopted from its opener, raced against its own closing. A move to another window bears a new
 * page there and carries history, storage, scroll position and field over to it; closing takes
 * effect once.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { EngineSession } from '../engine/connection.ts';
import { createEmitter } from '../engine/emitter.ts';
import { ignoreGone, shellError } from '../engine/errors.ts';
import { createState } from '../engine/state.ts';
import type { EngineAccess } from '../internals.ts';
import { PRESSED_AGAIN } from '../pages/keys.in-page.ts';
import type {
  Bounds,
  Emitter,
  KeyRule,
  KeyStroke,
  PageView,
  ScriptOptions,
  SessionStorage,
  ShellWindow,
  ViewEvents,
  ViewOptions,
  ViewState,
} from '../types/index.ts';
import type { FrameViewSettings } from '../windows/frame-page.in-page.ts';
import type { OwnWindow } from '../windows/window.ts';
import { createPage, type Popup } from './births.ts';
import { createDocumentGate } from './document-gate.ts';
import { createFrames } from './frames.ts';
import { createInput } from './input.ts';
import type { LiveView } from './live-view.ts';
import { claimKeyboard, isClickedOut } from './loans.ts';
import { createNavigation } from './navigation.ts';
import { createPast } from './past.ts';
import { createPictures } from './pictures.ts';
import { createPretence } from './pretence.ts';
import { createLeaving, createPosts, createQuestions } from './questions.ts';
import type { ViewSessions } from './sessions.ts';
import { createSound } from './sound.ts';
import { createTools } from './tools.ts';
import { keepsTyping, outdatePresses, receiveTyping, returnTyping, untilAllIsTold } from './typing-ahead.ts';
import { createPlace } from './view-place.ts';

export interface ViewParts {
  readonly id: number;
  readonly engine: EngineAccess;
  readonly folder: string;
  readonly own: OwnWindow;
  readonly kind: ViewKind;
  readonly options: ViewOptions;
  readonly sessions: ViewSessions;
  readonly sharedRules: () => readonly KeyRule[];
  readonly ownWindow: (window: ShellWindow) => OwnWindow;
  /** From here on the engine may tell things about it. */
  readonly born: (live: LiveView) => void;
  readonly closed: (live: LiveView) => void;
  readonly gotKeyboard: (live: LiveView) => void;
}

export interface ViewKind {
  /** The window's own page fills it whatever its size. */
  readonly fill?: boolean;
  /** Only the shell knows of it. */
  readonly helper?: boolean;
  /** The page that another page opened, instead of a new one. */
  readonly popup?: Popup | undefined;
  /** What it begins with, instead of the engine's blank page. */
  readonly document?: string | undefined;
}

const NO_BOUNDS: Bounds = { x: 0, y: 0, width: 0, height: 0 };
/** How long a page may take to tell: longer than a machine with much to do takes. */
const TELLS_WITHIN_MS = 5_000;

/**
 * Both parts may be missing: a page without an address has nothing to tell, and a slow one is not
 * waited for.
 */
interface LeftByMove {
  readonly spot?: ReturnType<typeof readSpot> | undefined;
  readonly storage?: SessionStorage | undefined;
}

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
    history: { entries: [], current: -1 },
    canGoBack: false,
    canGoForward: false,
    audible: false,
    muted: false,
    zoom: 1,
    responsive: true,
    crashed: false,
    answersForm: false,
    focused: false,
    visible: options.visible ?? false,
    bounds: options.bounds ?? NO_BOUNDS,
    developerTools: false,
  });
  // These four change after live is made: a birth sets target and session, a move also the window.
  // live reads them through getters, so ask live each time and keep no copy across an await.
  let own = parts.own;
  let session: EngineSession | undefined;
  let targetId = '';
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
    pressedAgain: parts.kind.fill ? PRESSED_AGAIN.inWindowPage : PRESSED_AGAIN.inView,
    keyRules: [],
    pretenders: 0,
    keyboardIn: undefined,
    keyboardFrom: 0,
    calledAt: Number.NEGATIVE_INFINITY,
    tellsLate: 0,
    lostAt: Number.NEGATIVE_INFINITY,
    returning: Promise.resolve(),
    writtenIn: undefined,
    awaitsDocument: false,
    historyKnown: undefined,
    posts,
    leaving,
    past: createPast(() => live),
    // gate and view are constants made further down, so this getter and the one for view throw
    // when read before then. createFrames is given functions for the same reason.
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
      // Fails before the first page is there as well as after closing, so a late call ends with
      // 'gone' and reaches no page.
      if (!session || state.current.closed) throw shellError('gone', 'The view is closed.');
      return session;
    },
    get targetId() {
      return targetId;
    },
    helper: parts.kind.helper ?? false,
    async takeKeyboard() {
      // Both are read before the command, because the person may click or leave the window while
      // it is awaited.
      const isInFront = own.window.state.focused;
      const hadKeyboard = state.current.focused;
      if (!hadKeyboard) live.calledAt = performance.now();
      await own.link.command('focus', key, hadKeyboard);
      if (!isInFront) return;
      // The person may have clicked elsewhere in that moment, and has it there.
      const isLeft = hadKeyboard && !state.current.focused && isClickedOut(live);
      if (live.pretenders === 0) {
        // Not awaited: a page that is slow to say whether it has the keyboard does not hold up the
        // caller.
        if (!state.current.focused) void askForKeyboard().catch(() => {});
      } else if (!isLeft) parts.gotKeyboard(live);
    },
    get ready() {
      return ready && !state.current.closed;
    },
  };

  const gate = createDocumentGate(live, leaving);

  const place = createPlace(() => live, parts.kind.fill ?? false);

  // Makes a new page in the window that own names at the time of the call, so moveTo has to change
  // own first. The session is set before prepareView, which gets at it through live.
  async function bear(): Promise<void> {
    const birthplace = {
      link: own.link,
      sessions,
      key,
      settings: settingsOf(options, parts.kind),
      place: place.current,
      document: parts.kind.document,
    };
    ({ targetId, session } = await createPage(birthplace));
    await sessions.prepareView(live);
  }

  /** A page tells when the keyboard comes, and nothing when it has had it all along, as after a click. */
  async function askForKeyboard(): Promise<void> {
    const hasKeyboard = await live.frames.main.call(() => document.hasFocus(), []);
    const isNews = !state.current.focused && live.pretenders === 0;
    // The person may have left the window meanwhile.
    if (hasKeyboard && isNews && own.window.state.focused) parts.gotKeyboard(live);
  }

  // The counterpart of bear for a page that its opener has made: the target exists already and
  // only needs a session and its place in the window.
  async function adopt(popup: Popup): Promise<void> {
    targetId = popup.targetId;
    session = await sessions.attach(targetId);
    // The page answers nothing until its first navigation is over, which may need its place in the window.
    await Promise.all([
      sessions.prepareView(live, { hasDocument: true }),
      own.link.command('adopt', popup.question, key, settingsOf(options, parts.kind), place.current),
    ]);
  }

  /** Reads what a page would lose by loading again. One that stands still has nothing to tell. */
  async function readPage(): Promise<LeftByMove> {
    if (state.current.url === '') return {};
    // The engine holds back every question until the next document is there, and its site may never answer.
    if (live.awaitsDocument) await view.stop().catch(ignoreGone);
    // Each reading fails alone, so a page that cannot tell its spot may still give its storage.
    const reading = Promise.all([
      live.frames.main.call(readSpot, []).catch(() => undefined),
      view.sessionStorage(Number.MAX_SAFE_INTEGER).catch(() => undefined),
    ]).then(([spot, storage]) => ({ spot, storage }));
    // After 5 seconds the move goes on with neither, as the pause yields an empty object. Its
    // timer does not keep the process alive.
    return Promise.race([reading, pause(TELLS_WITHIN_MS, {}, { ref: false })]);
  }

  // Moves the view by loading its address in a new page of the other window. What would be lost is
  // read first, then the state is reset and the page born, and last come zoom, sound, history,
  // storage, address and spot. Visible and focused are not put back here.
  async function moveTo(window: ShellWindow): Promise<{ reloaded: boolean }> {
    const next = parts.ownWindow(window);
    if (next === own) return { reloaded: false };
    const history = await live.past.read();
    const { spot, storage } = await readPage();
    // Copied before the change below wipes the address. Zoom, sound and address are taken from
    // this copy once the new page is there.
    const left = { own, ...state.current };
    state.change({ visible: false, focused: false, loading: false, url: '' });
    live.frames.reset();
    documents.clear();
    own = next;
    try {
      // own names the new window already, so close in the catch takes the view out of that one,
      // while the finally takes it out of the old one whether the birth succeeded or not.
      await own.whileOpen(bear);
      await own.add(view);
    } catch (error) {
      // It goes with the window that it was to live in.
      await close();
      throw error;
    } finally {
      left.own.remove(view);
      await left.own.link.command('remove', key).catch(ignoreGone);
    }
    if (left.zoom !== 1) await view.setZoom(left.zoom);
    if (left.muted) await view.setMuted(true);
    if (left.url === '') return { reloaded: true };
    // History and storage have to be there before the load, since the page's scripts may read both
    // as they start.
    await live.past.inherit(history);
    if (storage) await view.returnSessionStorage(storage);
    await view.load(left.url);
    if (spot) await live.frames.main.call(returnToSpot, [spot]).catch(() => {});
    return { reloaded: true };
  }

  async function close(): Promise<void> {
    if (!state.current.closed && keepsTyping(live)) await untilAllIsTold(live);
    // change tells whether anything changed. A second close, even one that waited above together
    // with the first, ends here, so 'closed' is told once.
    if (!state.change({ closed: true, focused: false, visible: false })) return;
    own.remove(view);
    parts.closed(live);
    events.emit('closed', undefined);
    if (!own.window.state.closed) await own.link.command('remove', key).catch(ignoreGone);
  }

  // The helpers spread in below are called while view is still being made. They may keep live, but
  // must not read live.view before one of their methods is called.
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
    evaluate: (expression: string, scriptOptions?: ScriptOptions) =>
      live.frames.main.evaluate(expression, scriptOptions),
    call: <Args extends unknown[], Result>(
      script: (...args: Args) => Result,
      args: Args,
      scriptOptions?: ScriptOptions,
    ) => live.frames.main.call(script, args, scriptOptions),
    setBounds: place.setBounds,
    setVisible: place.setVisible,
    setOpenings: place.setOpenings,
    keepRendering: place.keepRendering,
    raise: (above?: PageView) => own.raise(view, above),
    async focus() {
      await claimKeyboard(live);
      await live.takeKeyboard();
    },
    pretendFocus: createPretence(live),
    moveTo,
    close,

    ...createNavigation(live),
    ...createQuestions(live, posts),
    ...createInput(live, parts.sharedRules),
    receiveTyping(first?: KeyStroke, ready?: Promise<unknown>) {
      outdatePresses(live);
      return receiveTyping(live, first, ready, claimKeyboard(live));
    },
    returnTyping: () => returnTyping(live),
    ...createPictures(live, parts.engine, parts.folder, place.keepRendering),
    ...createSound(live),
    ...createTools(live, parts.engine),
  });

  // Comes before the page exists, so that what the engine tells during the birth can find its
  // view.
  parts.born(live);
  try {
    const { popup } = parts.kind;
    await own.whileOpen(() => Promise.race([popup ? adopt(popup) : bear(), closesItself(events)]));
    // Until now live.ready is false, and keepWindowPainting, for one, asks the view for no
    // picture.
    ready = true;
    if (!live.helper) await own.add(view);
  } catch (error) {
    await close();
    throw error;
  }
  return live;
}

/**
 * Fails when the page closes itself. Pages may close one that they opened before anybody else has seen it.
 */
function closesItself(events: Emitter<ViewEvents>): Promise<never> {
  // Stays pending while the page lives on. A request to close that comes after the race is decided
  // rejects it without effect, because Promise.race has already handled it.
  return new Promise((_, reject) => {
    events.on('close-requested', () => reject(shellError('gone', 'The page has closed itself.')));
  });
}

function settingsOf(options: ViewOptions, { fill, helper }: ViewKind): FrameViewSettings {
  const { partition, local, background = '#ffffff' } = options;
  // One of the three is enough to make it no tab.
  const isTab = !(local || fill || helper);
  return { partition, isTab, background, transparent: background === 'transparent' };
}

/** Where the person is in the page: how far it is scrolled, and in which of its fields the person was. */
function readSpot(): { x: number; y: number; field: number; name: string | null | undefined } {
  // Runs in the page, so it can use nothing from this module, only the page's globals. The same
  // holds for returnToSpot and its argument.
  const { activeElement } = document;
  const fields = [...document.querySelectorAll('input, textarea, [contenteditable]')];
  // With the focus outside these fields the index is -1 and the name undefined; returnToSpot then
  // finds no field at -1 and focuses nothing.
  const field = fields.indexOf(activeElement ?? document.body);
  return { x: scrollX, y: scrollY, field, name: fields[field]?.getAttribute('name') };
}

function returnToSpot({ x, y, field, name }: ReturnType<typeof readSpot>): void {
  // 'instant' overrides smooth scrolling that the page's styles may ask for.
  scrollTo({ left: x, top: y, behavior: 'instant' });
  const same = document.querySelectorAll<HTMLElement>('input, textarea, [contenteditable]')[field];
  const isFree = (document.activeElement ?? document.body) === document.body;
  // The index alone could hit another field if the page came back different, so the name has to
  // match too. Two fields without a name both give null and count as the same. A field that the
  // page itself has focused is left alone.
  if (same && isFree && same.getAttribute('name') === name) same.focus({ preventScroll: true });
}
